// How far Fusion's installation is.
#pragma once

class OsHost;

/// Whether Autodesk's downloader is at work.
bool installer_is_running(OsHost& host);
/// An installation is under way: the downloader runs, or a launcher is there before the rest.
bool fusion_is_installing(OsHost& host);
