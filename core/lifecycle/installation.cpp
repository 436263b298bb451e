/*
 * Asks the host anew on each call and keeps nothing: process names, a launcher path and an
 * installed check decide.
 */
#include "core/lifecycle/installation.h"

#include "os-win/os_host.h"

bool installer_is_running(OsHost& host) {
  return host.any_runs({"streamer.exe", "FusionDL.exe", "Fusion Client Downloader.exe"});
}

bool fusion_is_installing(OsHost& host) {
  return (host.fusion_launcher_path() && !host.fusion_installed()) || installer_is_running(host);
}
