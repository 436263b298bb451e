"""The add-in's HTTP server and its way to Fusion's main thread, with a thread of the test as that main thread."""

import contextlib
import http.client
import io
import json
import queue
import socket
import struct
import threading
import time
import tracemalloc
import unittest
from pathlib import Path

import surroundings  # noqa: F401
from zurn_bridge import clock
from zurn_bridge.main_thread import MainThread
from zurn_bridge.replies import AnswerFirst, CommandFailed, to_json
from zurn_bridge.server import Server

clock.SPEED = 10


class AddinServer(unittest.TestCase):
    def setUp(self):
        self.calls = queue.Queue()
        self.main_thread = MainThread(lambda: self.calls.put(self.main_thread.take_up))
        self.release = threading.Event()
        self.ran = []
        self.server = Server(0, self.run_command, lambda: {"busy": self.main_thread.running()}, self.health)
        self.server.start()
        self.addCleanup(self.server.stop)
        self.addCleanup(self.release.set)

    def start_main_thread(self):
        def work():
            while task := self.calls.get():
                task()

        threading.Thread(target=work, daemon=True).start()
        self.addCleanup(self.calls.put, None)

    def run_command(self, name, args, caller, caller_waits):
        try:
            return self.main_thread.run(name, lambda: self.work(name, args), caller_waits)
        except CommandFailed as failed:
            return failed.answer

    def work(self, name, args):
        self.ran.append(name)
        if name == "nap":
            time.sleep(0.05)  # together longer than a single one may take
        if name == "wait":
            self.release.wait(20)
        answer = {"success": True, "data": args}
        return AnswerFirst(answer, lambda: self.release.wait(20)) if name == "answer first" else answer

    def health(self):
        return {"main_thread": self.main_thread.state(), "pending_commands": self.main_thread.pending()}

    def request(self, method, path, body=None, headers={}):
        connection = http.client.HTTPConnection("127.0.0.1", self.server.server_address[1], timeout=20)
        connection.request(method, path, body, headers)
        response = connection.getresponse()
        return response.status, json.loads(response.read())

    def command(self, name, **args):
        return self.request("POST", "/command", json.dumps({"command": name, "args": args}))[1]

    def until(self, condition):
        end = time.monotonic() + 10
        while not condition():
            self.assertLess(time.monotonic(), end)
            time.sleep(0.01)

    def in_background(self, *command):
        thread = threading.Thread(target=self.command, args=command)
        thread.start()
        self.addCleanup(thread.join)

    def test_commands_run_one_at_a_time_while_status_and_health_answer(self):
        self.start_main_thread()
        self.assertEqual(self.command("add", a=1), {"success": True, "data": {"a": 1}})

        self.in_background("wait")
        self.until(self.main_thread.running)
        self.assertEqual(self.request("GET", "/status")[1]["busy"][0], "wait")
        self.assertEqual(self.request("GET", "/health")[1], {"main_thread": "busy", "pending_commands": 1})
        refused = self.command("add")
        self.assertRegex(refused["error"], r"main thread busy — wait running for [\d.]+s")
        self.assertEqual((refused["errorCode"], refused["busyCommand"]), ("main_thread_busy", "wait"))

        self.release.set()
        self.assertTrue(self.command("add")["success"])
        self.assertEqual(self.ran, ["add", "wait", "add"])

    def test_a_crowd_gets_its_turns_in_order(self):
        """Its queue is no dialog: whoever is told of one presses Escape, which ends the command that the user is in."""
        self.start_main_thread()
        answers = []
        threads = [threading.Thread(target=lambda: answers.append(self.command("nap"))) for _ in range(15)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join()
        self.assertEqual([answer for answer in answers if not answer["success"]], [])

    def test_a_blocked_main_thread_is_told_from_a_busy_one(self):
        self.in_background("first")  # nobody takes up work: as with a dialog in Fusion
        self.until(lambda: self.main_thread.pending() == 1)
        self.assertEqual(self.command("second")["errorCode"], "main_thread_blocked")
        self.until(lambda: self.request("GET", "/health")[1]["main_thread"] == "blocked")
        self.assertIsNone(self.request("GET", "/status")[1]["busy"])
        self.start_main_thread()
        self.until(lambda: self.main_thread.state() == "free")
        self.assertEqual(self.ran, ["first"])

    def give_up(self, name, when):
        """Hangs up as soon as the condition holds."""
        connection = http.client.HTTPConnection("127.0.0.1", self.server.server_address[1])
        connection.request("POST", "/command", json.dumps({"command": name, "id": name}))
        self.until(when)
        connection.close()

    def fate(self, name):
        return self.request("GET", "/requests")[1].get(name)

    def test_a_command_whose_caller_gave_up_before_it_began_never_runs(self):
        self.give_up("delete everything", when=lambda: self.main_thread.pending() == 1)
        self.until(lambda: self.fate("delete everything") == "not_run")
        self.start_main_thread()
        self.command("next")
        self.assertEqual(self.ran, ["next"])

    def test_a_command_whose_caller_gave_up_while_it_ran_is_done(self):
        self.start_main_thread()
        self.give_up("wait", when=self.main_thread.running)
        time.sleep(1)  # in which the add-in sees that nobody waits
        self.assertEqual(self.fate("wait"), "taken")
        self.release.set()
        self.until(lambda: self.fate("wait") == "ended")

    def test_a_command_can_answer_before_it_ends(self):
        self.start_main_thread()
        self.assertTrue(self.command("answer first")["success"])
        self.assertEqual(self.main_thread.running()[0], "answer first")

    def test_a_caller_who_breaks_off_makes_no_thread_print(self):
        def is_heard():
            return any("process_request" in thread.name for thread in threading.enumerate())

        with contextlib.redirect_stderr(io.StringIO()) as printed:
            caller = socket.create_connection(self.server.server_address)
            caller.sendall(b"GET /sta")
            self.until(is_heard)
            caller.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))  # close() resets it
            caller.close()
            self.until(lambda: not is_heard())
        self.assertEqual(printed.getvalue(), "")

    def test_what_a_web_page_posts_fills_no_memory(self):
        tracemalloc.start()
        self.addCleanup(tracemalloc.stop)
        body = b"x" * 16_000_000
        before = tracemalloc.get_traced_memory()[0]
        tracemalloc.reset_peak()
        self.assertEqual(self.request("POST", "/command", body, {"Origin": "https://example.com"})[0], 403)
        self.assertLess(tracemalloc.get_traced_memory()[1] - before, 4_000_000)

    def test_web_pages_and_foreign_names_are_refused(self):
        self.start_main_thread()
        cases = [
            ({}, 200),
            ({"Origin": "http://localhost:3000"}, 200),
            ({"Origin": "http://127.0.0.1"}, 200),
            ({"Host": "192.168.1.5:8774"}, 200),
            ({"Host": "localhost."}, 200),
            ({"Origin": "https://example.com"}, 403),
            ({"Origin": "null"}, 403),
            ({"Origin": "http://localhost.example.com"}, 403),
            ({"Host": "rebound.example.com"}, 403),
            ({"Host": "[::1"}, 403),
        ]
        for headers, status in cases:
            for method, path in [("GET", "/health"), ("POST", "/command")]:
                with self.subTest(headers=headers, path=path):
                    self.assertEqual(self.request(method, path, '{"command": "x"}', headers)[0], status)

    def test_unreadable_requests_are_answered(self):
        for body in ["", "nonsense", "[]", '{"command": 5}', '{"command": "x", "args": [1]}', "[" * 100000]:
            with self.subTest(body=body[:20]):
                status, answer = self.request("POST", "/command", body)
                self.assertEqual((status, answer["success"]), (400, False))
        self.assertEqual(self.request("GET", "/command")[0], 404)
        self.assertEqual(self.ran, [])


class ToJson(unittest.TestCase):
    def test_a_result_always_has_a_json_form(self):
        ring = []
        ring.append(ring)
        cases = [
            ({1: (2, float("nan")), "p": Path("x")}, {"1": [2, None], "p": "x"}),
            ({(1, 2): {3}}, {"(1, 2)": [3]}),
        ]
        for value, expected in cases:
            self.assertEqual(json.loads(to_json(value)), expected)
        self.assertIn("...", to_json(ring))


if __name__ == "__main__":
    unittest.main()
