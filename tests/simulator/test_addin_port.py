"""The faults that a test can make on the add-in's port, without the add-in knowing."""

import http.client
import json
import os
import socket
import threading
import time
import unittest
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from unittest import mock

import import_paths  # noqa: F401
from addin_port import stand_before_addin


class Addin(BaseHTTPRequestHandler):
    heard = []

    def do_POST(self):
        body = self.rfile.read(int(self.headers["Content-Length"]))
        self.heard.append(json.loads(body)["command"])
        self.send_response(200)
        self.end_headers()
        self.wfile.write(b'{"success": true}')

    def log_message(self, *args):
        pass


class Link:
    """The desktop: writes down what it is told and hands out the test's fault."""

    def __init__(self):
        self.record = []
        self.fault = None

    def asked(self, where, command, args):
        self.record.append((where, command, args))
        return self.fault


def free_port():
    with socket.create_server(("127.0.0.1", 0)) as server:
        return server.getsockname()[1]


class AddinPort(unittest.TestCase):
    def ask(self, port, timeout=30):
        """(status, answer) or the name of what went wrong."""
        connection = http.client.HTTPConnection("127.0.0.1", port, timeout=timeout)
        try:
            connection.request("POST", "/command", json.dumps({"command": "save", "args": {"a": 1}}))
            response = connection.getresponse()
            return response.status, response.read().decode()
        except (OSError, http.client.HTTPException) as error:
            return type(error).__name__
        finally:
            connection.close()

    def test_every_fault_looks_as_it_should_from_outside(self):
        port = free_port()
        os.environ["ZURN_ADDIN_PORT"] = str(port)
        link = Link()
        stand_before_addin(link, mock.Mock())
        self.assertEqual(self.ask(port), "ConnectionRefusedError", "nobody listens while no add-in does")
        addin = ThreadingHTTPServer(("127.0.0.1", int(os.environ["ZURN_ADDIN_PORT"])), Addin)
        self.addCleanup(addin.server_close)
        self.addCleanup(addin.shutdown)
        threading.Thread(target=addin.serve_forever, daemon=True).start()
        while self.ask(port) == "ConnectionRefusedError":
            time.sleep(0.01)
        self.assertEqual(link.record[0], ("addin", "save", {"a": 1}))

        done, page = (200, '{"success": true}'), (200, "<html>This is not the answer.</html>")
        cases = [  # the fault, what the caller gets, whether the add-in heard of it
            (None, done, True),
            ({"kind": "slow", "seconds": 0.01}, done, True),
            ({"kind": "garbage"}, page, True),
            ({"kind": "status_500"}, (500, "{}"), True),
            ({"kind": "drop"}, "RemoteDisconnected", True),
            ({"kind": "refuse"}, "RemoteDisconnected", False),
            ({"kind": "silent"}, "TimeoutError", False),
            ({"kind": "error", "answer": {"success": False}}, (200, '{"success": false}'), False),
        ]
        for fault, answer, heard in cases:
            with self.subTest(fault):
                link.fault = fault
                Addin.heard.clear()
                self.assertEqual(self.ask(port, timeout=0.5 if answer == "TimeoutError" else 30), answer)
                self.assertEqual(bool(Addin.heard), heard)


if __name__ == "__main__":
    unittest.main()
