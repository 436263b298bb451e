"""Stands before the add-in's port: keeps a record of what was asked, and makes the faults that a test wants.

The add-in listens on an inner port, and everything passes through here byte for byte.
"""

import json
import os
import select
import socket
import threading
import time

import clock
from installation import reserve_port

_BACKLOG = 512


def stand_before_addin(link, company):
    """To be called before the add-ins start, since it changes the port that they are told."""
    public_port = int(os.environ.get("ZURN_ADDIN_PORT") or 8774)
    reserved = reserve_port()
    os.environ["ZURN_ADDIN_PORT"] = str(reserved.getsockname()[1])
    arguments = link, company, public_port, reserved
    threading.Thread(target=_serve, args=arguments, name="addin-port", daemon=True).start()


def _serve(link, company, public_port, reserved):
    """Nobody listens on the public port while the add-in doesn't."""
    inner_port = reserved.getsockname()[1]
    while True:
        while not _listens(inner_port):
            time.sleep(0.02)
        with socket.create_server(("127.0.0.1", public_port), backlog=_BACKLOG) as listener:
            gone = threading.Event()
            while not gone.is_set():
                if _readable([listener], 0.5):
                    caller, _ = listener.accept()
                    arguments = link, company, caller, inner_port, gone
                    threading.Thread(target=_pass_on, args=arguments, daemon=True).start()


def _connect(port):
    """None when nobody listens."""
    try:
        return socket.create_connection(("127.0.0.1", port))
    except OSError:
        return None


def _listens(port):
    """Whether somebody does."""
    connection = _connect(port)
    if connection:
        connection.close()
    return connection is not None


def _pass_on(link, company, caller, inner_port, gone):
    with caller:
        try:
            request = _read_request(caller)
            if not request:
                return
            command, args = _read_command(request)
            fault = link.asked("addin", command, args) or {"kind": None}
            if _answer_without_addin(caller, fault):
                return
            company.before_step(command, args.get("turn"))
            addin = _connect(inner_port)
            if not addin:
                gone.set()
                return
            with addin:
                addin.sendall(request)
                _answer_from_addin(caller, addin, fault, company)
        except OSError:
            pass  # Either side hung up, and `with` hangs up on the other.


def _answer_without_addin(caller, fault):
    """For the faults where the add-in never hears of the request; False for the others."""
    if fault["kind"] == "refuse":
        return True
    if fault["kind"] == "silent":
        seconds = fault.get("seconds")
        _readable([caller], None if seconds is None else clock.real(seconds))
        return True
    if fault["kind"] == "error":
        failure = {"success": False, "error": "The simulated add-in was told to fail."}
        caller.sendall(_response(json.dumps(fault.get("answer") or failure)))
        return True
    return False


def _answer_from_addin(caller, addin, fault, company):
    """For "drop" the add-in does what it was asked, and its answer gets lost."""
    if fault["kind"] is None:
        _copy_answer(caller, addin, company)
        return
    answer = b"".join(iter(lambda: addin.recv(65536), b""))
    if fault["kind"] == "slow":
        clock.sleep(fault.get("seconds") or 0)
        caller.sendall(answer)
    elif fault["kind"] == "garbage":
        caller.sendall(_response("<html>This is not the answer.</html>"))
    elif fault["kind"] == "status_500":
        caller.sendall(_response("{}", "500 Internal Server Error"))


def _copy_answer(caller, addin, company):
    """Ends when either side does, so that the add-in learns that its caller gave up."""
    while True:
        if addin in _readable([caller, addin]):
            data = addin.recv(65536)
            if not data:
                return
            company.hear_answer(data)
            caller.sendall(data)
        elif not caller.recv(65536):
            return


def _readable(connections, seconds=None):
    """Those that have something to read, or have ended. Not with select(), which knows no more than 1024 files."""
    poll = select.poll()
    for connection in connections:
        poll.register(connection, select.POLLIN)
    ready = {number for number, _ in poll.poll(None if seconds is None else 1000 * seconds)}
    return [connection for connection in connections if connection.fileno() in ready]


def _read_request(caller):
    """The whole request, with the wish that the connection ends after it: each one must pass through here."""
    data = b""
    while b"\r\n\r\n" not in data:
        more = caller.recv(65536)
        if not more:
            return None
        data += more
    head, body = data.split(b"\r\n\r\n", 1)
    if b"100-continue" in head.lower():
        caller.sendall(b"HTTP/1.1 100 Continue\r\n\r\n")
    lines = [line for line in head.split(b"\r\n") if not line.lower().startswith((b"connection:", b"expect:"))]
    length = next((int(line.split(b":")[1]) for line in lines if line.lower().startswith(b"content-length:")), 0)
    parts = [body]
    missing = length - len(body)
    while missing > 0:
        more = caller.recv(min(missing, 1 << 20))
        if not more:
            return None
        parts.append(more)
        missing -= len(more)
    return b"\r\n".join(lines) + b"\r\nConnection: close\r\n\r\n" + b"".join(parts)


def _read_command(request):
    """(command, args) as posted; for another route its path, such as "/status"."""
    head, body = request.split(b"\r\n\r\n", 1)
    path = head.split(b" ")[1].decode(errors="replace")
    if path != "/command":
        return path, {}
    try:
        posted = json.loads(body)
        return str(posted["command"]), posted.get("args") or {}
    except (ValueError, KeyError, TypeError, AttributeError, RecursionError):
        return path, {}


def _response(text, status="200 OK"):
    body = text.encode()
    head = f"HTTP/1.1 {status}\r\nContent-Type: application/json\r\nContent-Length: {len(body)}\r\nConnection: close"
    return head.encode() + b"\r\n\r\n" + body
