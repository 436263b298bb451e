"""The MCP server that Fusion itself can run: a few tools that read, over JSON-RPC at "/mcp"."""

import contextlib
import json
import os
import secrets
import threading
import time
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

import clock

_PROTOCOL = "2025-03-26"
# Name -> (what it says of itself, the text that it answers)
_TOOLS = {
    "get_active_document": ("The name of the document in front", lambda session: session.active.name),
    "list_open_documents": (
        "The names of all open documents",
        lambda session: "\n".join(document.name for document in session.documents),
    ),
    "get_user": ("Who is signed in", lambda session: session.user.display_name if session.user else "nobody"),
}


class McpSwitch:
    """Turns the server on and off as Fusion's options say."""

    def __init__(self, session, link):
        self._session = session
        self._link = link
        self._server = None

    def follow(self, options):
        wanted = options["mcpServerOptionId"] == "1"
        if wanted and not self._server:
            port = int(os.environ.get("ZURN_FUSION_MCP_PORT") or 27182)
            with contextlib.suppress(OSError):  # another Fusion has the port
                self._server = McpServer(self._session, self._link, port)
        elif self._server and not wanted:
            self._server.stop()
            self._server = None


class McpServer(ThreadingHTTPServer):
    daemon_threads = True
    request_queue_size = 64

    def __init__(self, session, link, port):
        super().__init__(("127.0.0.1", port), _Handler)
        self.fusion = session
        self.link = link
        self.sessions = set()
        threading.Thread(target=self.serve_forever, args=(0.05,), name="mcp", daemon=True).start()

    def stop(self):
        self.shutdown()
        self.server_close()


class _Handler(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    wbufsize = -1

    def do_POST(self):
        request = json.loads(self.rfile.read(int(self.headers.get("Content-Length") or 0)))
        method, params = request.get("method"), request.get("params") or {}
        if self.path != "/mcp":
            self._reply(404)
        elif self._is_spoilt(method, params):
            self.close_connection = True
        elif method == "initialize":
            session = secrets.token_hex(16)
            self.server.sessions.add(session)
            info = {"name": "Autodesk Fusion", "version": self.server.fusion.version}
            result = {"protocolVersion": _PROTOCOL, "capabilities": {"tools": {}}, "serverInfo": info}
            self._reply(200, {"jsonrpc": "2.0", "id": request["id"], "result": result}, session)
        elif self.headers.get("Mcp-Session-Id") not in self.server.sessions:
            self._reply(404)
        elif "id" not in request:
            self._reply(202)
        else:
            self._reply(200, {"jsonrpc": "2.0", "id": request["id"], **self._outcome(method, params)})

    def log_message(self, format, *args):
        pass

    def _outcome(self, method, params):
        if method == "tools/list":
            schema = {"type": "object", "properties": {}}
            tools = [{"name": name, "description": text, "inputSchema": schema} for name, (text, _) in _TOOLS.items()]
            return {"result": {"tools": tools}}
        if method == "tools/call" and params.get("name") in _TOOLS:
            _, run = _TOOLS[params["name"]]
            return {"result": {"content": [{"type": "text", "text": run(self.server.fusion)}]}}
        return {"error": {"code": -32601, "message": f"no method {method!r}, or no such tool"}}

    def _is_spoilt(self, method, params):
        """Makes the fault that a test asked for; True when the request gets no proper answer any more."""
        fault = self.server.link and self.server.link.asked("mcp", method, params)
        if not fault:
            return False
        if fault["kind"] == "slow":
            clock.sleep(fault["seconds"] or 5)
            return False
        if fault["kind"] == "silent":
            time.sleep(clock.real(fault["seconds"] or 3600))
        if fault["kind"] in ("status_500", "error", "garbage"):
            self._send(500 if fault["kind"] == "status_500" else 200, b"not JSON")
        return True

    def _reply(self, status, message=None, session=None):
        self._send(status, json.dumps(message).encode() if message else b"", session)

    def _send(self, status, body, session=None):
        self.send_response(status)
        self.send_header("Content-Type", "application/json")
        self.send_header("Content-Length", str(len(body)))
        if session:
            self.send_header("Mcp-Session-Id", session)
        self.end_headers()
        self.wfile.write(body)
