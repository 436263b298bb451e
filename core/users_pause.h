// The user may be typing in Fusion when a verb needs another tab than his in front. The verb waits for a pause first.
#pragma once

class OsHost;

/// Whether he has worked in Fusion within the last minute.
bool user_is_at_desk(OsHost& host);

/// Waits until he hasn't touched Fusion for two seconds, but `longest` seconds at most: he may never pause. How long it
/// has waited.
double wait_for_users_pause(OsHost& host, double longest);
