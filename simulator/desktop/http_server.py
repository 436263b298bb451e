"""The simulator's HTTP port: the agent's "/command", Windows' own facts at "/windows", the wiki's files, Autodesk's
cloud, the conversion service, and "/control" for tests."""

import json
import socket
import sys
import traceback
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

import clock
from desktop import cloud_services, control, conversion, system_facts, wiki
from desktop.agent import verbs

_CALLER_HEADERS = ("X-Zurn-Caller-Thread", "X-Zurn-Caller-Container", "X-Zurn-Caller-Reason")


class Server(ThreadingHTTPServer):
    daemon_threads = True
    request_queue_size = 512

    def __init__(self, desktop, token):
        super().__init__(("127.0.0.1", 0), Handler)
        self.desktop = desktop
        self.token = token

    def server_bind(self):
        """As the base class does, without its look-up of the host's name."""
        self.socket.bind(self.server_address)
        self.server_address = self.socket.getsockname()

    def handle_error(self, request, client_address):
        if not isinstance(sys.exc_info()[1], OSError):  # A caller that hangs up is nothing special.
            traceback.print_exc()


class Handler(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True
    wbufsize = -1  # Headers and body leave in one piece.

    def do_GET(self):
        if self._is_service():
            self._service()
        elif self.path.startswith("/windows/"):
            self._reply(*system_facts.read(self.server.desktop, self.path.removeprefix("/windows/")))
        elif self.path.startswith(wiki.FILES):
            fault = self.server.desktop.request_seen("cloud", self.path, {})
            if not (fault and self._fail_as_service(fault)):
                self._send(*wiki.read(self.path.removeprefix(wiki.FILES)))
        else:
            self._reply(404, {"error": "not found"})

    def do_PUT(self):
        self._service()

    def do_POST(self):
        if self._is_service():
            self._service()
            return
        try:
            body = json.loads(self.rfile.read(int(self.headers.get("Content-Length") or 0)))
        except ValueError:
            body = None
        if not isinstance(body, dict):
            self._reply(400, {"success": False, "errorCode": "bad_json", "error": "the body isn't a JSON object"})
            return
        if self.path == "/command":
            self._command(body)
        elif self.path == "/windows":
            self._reply(*system_facts.change(self.server.desktop, body))
        elif self.path == "/control":
            self._reply(*control.answer(self.server.desktop, body))
        else:
            self._reply(404, {"error": "not found"})

    def handle_expect_100(self):
        """The caller waits for this before it sends a large body."""
        super().handle_expect_100()
        self.wfile.flush()
        return True

    def log_message(self, format, *args):
        pass

    def _command(self, body):
        desktop = self.server.desktop
        refusal = self._caller_refusal()
        if refusal:
            self._reply(401, {"success": False, "errorCode": "unauthorized", "error": refusal})
            return
        command, args = body.get("command"), body.get("args") or {}
        caller = {header: self.headers[header] for header in (*_CALLER_HEADERS, "X-Zurn-Delegate")}
        fault = desktop.request_seen("agent", command, args, caller=caller)
        kind = fault and fault["kind"]
        if kind == "refuse":
            self._hang_up()
        elif kind == "silent":
            self._wait_for_hang_up(fault["seconds"])
        elif kind == "error":
            failure = {"success": False, "errorCode": "error", "error": "the agent failed"}
            self._reply(200, fault["answer"] or failure)
        else:
            answer = verbs.answer(desktop, command, args)
            if kind == "drop":
                self._hang_up()
                return
            if kind == "slow":
                clock.sleep(fault["seconds"] or 5)
            if kind == "garbage":
                self._send(200, b"<html>not what you expected", "text/html")
            else:
                self._reply(500 if kind == "status_500" else 200, (fault and fault["answer"]) or answer)

    def _is_service(self):
        return self.path.startswith((*cloud_services.STARTS, conversion.START))

    def _service(self):
        """Answers as Autodesk's cloud does, or the conversion service."""
        body = self.rfile.read(int(self.headers.get("Content-Length") or 0))
        origin = f"http://{self.headers['Host']}"
        request = cloud_services.request_from(self.command, self.path, self.headers, body, origin)
        desktop = self.server.desktop
        if request.path.startswith(conversion.START):
            service = desktop.conversion
            sizes = {name: len(data) for name, data in conversion.uploads(request).items()}
            more = {"uploads": sizes, "headers": request.headers}
            fault = desktop.request_seen("conversion", conversion.route(request), request.query, **more)
        else:
            service = desktop.cloud
            more = {"method": request.method, "hasToken": "authorization" in request.headers}
            fault = desktop.request_seen("cloud", request.path, request.query, **more)
        if fault and self._fail_as_service(fault):
            return
        with desktop.lock:
            answer = service.answer(request, desktop.settings)
        if isinstance(answer.body, bytes):
            self._send(answer.status, answer.body, "text/plain", answer.headers)
        else:
            self._send(answer.status, json.dumps(answer.body).encode(), "application/json", answer.headers)

    def _fail_as_service(self, fault):
        """True when the fault takes the place of the answer; a slow service still gives it."""
        kind = fault["kind"]
        if kind == "slow":
            clock.sleep(fault["seconds"] or 5)
            return False
        if kind in ("refuse", "drop"):
            self._hang_up()
        elif kind in ("error", "status_500"):
            self._reply(403 if kind == "error" else 500, fault["answer"] or {"developerMessage": "no"})
        elif kind == "garbage":
            self._send(200, b"<html>not what you expected", "text/html")
        else:
            return False
        return True

    def _caller_refusal(self):
        """Why the agent doesn't listen to this caller, or None."""
        if self.headers.get("X-Zurn-Token") != self.server.token:
            return "wrong or missing token"
        empty = [header for header in _CALLER_HEADERS if self.headers.get(header) == ""]
        if empty:
            return f"{empty[0]} is empty: leave it out"
        return None

    def _reply(self, status, answer):
        self._send(status, json.dumps(answer).encode(), "application/json")

    def _send(self, status, body, content_type, headers=None):
        self.send_response(status)
        for name, value in (headers or {}).items():
            self.send_header(name, value)
        self.send_header("Content-Type", content_type)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def _hang_up(self):
        self.close_connection = True
        self.connection.shutdown(socket.SHUT_RDWR)

    def _wait_for_hang_up(self, seconds):
        """Until the caller gives up, or for that long."""
        self.connection.settimeout(clock.real(seconds) if seconds else None)
        try:
            self.connection.recv(1)
        except TimeoutError:
            pass
        self._hang_up()
