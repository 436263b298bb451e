"""The add-in's HTTP server.

    POST /command   {"command": name, "args": {...}, "id"?, "caller"?} -> the command's answer, see commands/. `caller`
                    tells the agents apart for which the program asks
    GET  /requests  what has become of the latest commands that had an id: {id: "taken", "ended" or "not_run"}, for a
                    caller whose time ran out before the answer came
    GET  /status    what the add-in does now; answers while the main thread works
    GET  /health    {"status": "ok", "main_thread": "free" | "busy" | "blocked", "pending_commands": number}
"""

import json
import socket
import socketserver
import threading
from collections import OrderedDict
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

from . import allowed_callers
from .main_thread import CallerGone
from .replies import to_json

LARGEST_BODY = 64 * 1024 * 1024
PIECE = 64 * 1024
REMEMBERED_REQUESTS = 100


class Server(ThreadingHTTPServer):
    daemon_threads = True
    request_queue_size = 512
    allow_reuse_address = not hasattr(socket, "SO_EXCLUSIVEADDRUSE")  # on Windows it would let two servers share a port

    def __init__(self, port, run_command, status, health):
        """run_command(name, args, caller, caller_waits) -> answer; status() and health() -> answer."""
        super().__init__(("127.0.0.1", port), Request)
        self.run_command = run_command
        self.answers = {"/status": status, "/health": health, "/requests": self.requests}
        self._requests = OrderedDict()
        self._lock = threading.Lock()

    def server_bind(self):
        socketserver.TCPServer.server_bind(self)  # HTTPServer would also ask the network for this machine's name

    def handle_error(self, request, client_address):
        """A caller broke off. Fusion shows what is printed in its own window, which is no place for this thread."""

    def start(self):
        threading.Thread(target=self.serve_forever, name="zurn-bridge-server", daemon=True).start()

    def stop(self):
        self.shutdown()
        self.server_close()

    def requests(self):
        with self._lock:
            return dict(self._requests)

    def note_request(self, id, state):
        if id is None:
            return
        with self._lock:
            self._requests[str(id)] = state
            if len(self._requests) > REMEMBERED_REQUESTS:
                self._requests.popitem(last=False)


class Request(BaseHTTPRequestHandler):
    timeout = 60  # for a caller that stops sending in the middle; a command may take as long as it takes

    def do_GET(self):
        answer = self.server.answers.get(self.path)
        if refusal := self.refusal():
            self.reply(403, refusal)
        elif answer:
            self.reply(200, answer())
        else:
            self.reply(404, failure("not found"))

    def do_POST(self):
        if refusal := self.refusal():
            self.refuse(403, refusal)
        elif self.path != "/command":
            self.refuse(404, failure("not found"))
        elif self.body_length() > LARGEST_BODY:
            self.refuse(400, failure("The request is too large."))
        else:
            self.run_command(self.rfile.read(self.body_length()))

    def refuse(self, status, answer):
        """Its answer would get lost if the body wasn't read; and many large ones at once would fill Fusion's memory."""
        left = self.body_length()
        while left > 0 and (piece := self.rfile.read(min(left, PIECE))):
            left -= len(piece)
        self.reply(status, answer)

    def run_command(self, body):
        try:
            command, args, id, caller = read_command(body)
        except ValueError as error:
            return self.reply(400, failure(str(error)))
        self.server.note_request(id, "taken")
        try:
            answer = self.server.run_command(command, args, caller, self.caller_waits)
            self.server.note_request(id, "ended")
            self.reply(200, answer)
        except CallerGone:
            self.server.note_request(id, "not_run")
            self.close_connection = True

    def refusal(self):
        why = allowed_callers.refusal(self.client_address[0], self.headers)
        return why and failure(why)

    def body_length(self):
        length = self.headers.get("Content-Length") or "0"
        return int(length) if length.isdigit() else 0

    def caller_waits(self):
        """False once the caller has hung up."""
        timeout = self.connection.gettimeout()
        self.connection.settimeout(0)
        try:
            return self.connection.recv(1, socket.MSG_PEEK) != b""
        except BlockingIOError:
            return True
        except OSError:
            return False
        finally:
            self.connection.settimeout(timeout)

    def reply(self, status, answer):
        body = to_json(answer).encode()
        try:
            self.send_response(status)
            self.send_header("Content-Type", "application/json")
            self.send_header("Content-Length", str(len(body)))
            self.end_headers()
            self.wfile.write(body)
        except OSError:
            self.close_connection = True  # The caller gave up; what it asked for is done all the same.

    def log_message(self, format, *args):
        pass


def read_command(body):
    """Name, arguments, id and caller in a request's body; raises ValueError with a sentence for the caller."""
    try:
        request = json.loads(body)
    except (ValueError, RecursionError):
        raise ValueError("The request is not readable JSON.") from None
    command = request.get("command") if isinstance(request, dict) else None
    args = (request.get("args") or {}) if isinstance(request, dict) else None
    if not isinstance(command, str) or not isinstance(args, dict):
        raise ValueError('Post {"command": name, "args": {...}}.')
    return command, args, request.get("id"), str(request.get("caller") or "")


def failure(error):
    return {"success": False, "error": error}
