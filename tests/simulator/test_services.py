"""What a tour and an export meet outside Fusion: the remote, captions, sound, the hub, the conversion service."""

import json
import struct
import subprocess
import unittest
import urllib.request

from simulation import SimulationTest, wait_until

PLAYER = "$p = New-Object System.Windows.Media.MediaPlayer; $p.Open([uri]'{}'); $p.Play()"


class Show(SimulationTest):
    def state(self, key):
        return self.simulation.control("state")[key]

    def test_a_press_is_polled_once_and_a_closed_remote_is_gone(self):
        def poll():
            answer = self.simulation.agent("desktop_demo_panel", action="poll", id="fusion-tour")
            return answer["state"], [event["button"] for event in answer["events"]]

        self.simulation.agent("desktop_demo_panel", action="show", id="fusion-tour", stage=2)
        self.simulation.control("press_panel", button="pause", call_back=False)
        self.assertEqual(self.state("panels")["fusion-tour"]["stage"], 2)
        self.assertEqual([poll(), poll()], [("paused", ["pause"]), ("paused", [])])
        self.simulation.control("close_panel")
        self.assertEqual(poll(), ("gone", []))

    def test_a_caption_goes_when_its_time_is_over(self):
        self.simulation.agent("desktop_caption", id="short", text="a", duration=1000)
        self.simulation.agent("desktop_caption", id="long", text="b", duration=10**8)
        wait_until(lambda: self.state("captions") == {"long": "b"})

    def test_a_clip_is_played(self):
        clip = self.simulation.home / "it's.mp3"
        clip.write_bytes(bytes(1000))
        script = PLAYER.format(str(clip).replace("'", "''"))
        subprocess.run(["powershell", "-NoProfile", "-Command", script], env=self.simulation.env, check=True)
        self.assertEqual(self.state("clips"), [{"file": str(clip), "playing": False}])


class Thumbnails(SimulationTest):
    def test_a_version_has_one_when_the_cloud_has_had_its_time(self):
        simulation = self.simulation
        urn = simulation.control("put_design")["urn"]
        token = simulation.control("sign_in_to_cloud", client_id="test")["tokens"]["access_token"]
        project = f"{simulation.env['ZURN_CLOUD_URL']}/data/v1/projects/{simulation.env['ZURN_DEFAULT_PROJECT_ID']}"
        request = urllib.request.Request(f"{project}/items/{urn}/tip", headers={"Authorization": f"Bearer {token}"})
        for seconds, drawn in [(None, False), (10**6, False), (0, True)]:
            simulation.control("settings", thumbnail_seconds=seconds)
            with urllib.request.urlopen(request, timeout=30) as answer:
                self.assertEqual("thumbnails" in json.load(answer)["data"]["relationships"], drawn)


class Conversion(SimulationTest):
    def get(self, path, *more):
        request = urllib.request.Request(self.simulation.env["ZURN_STEP2GLB_URL"] + path, *more)
        with urllib.request.urlopen(request, timeout=30) as answer:
            return answer.read()

    def submit(self, step):
        form = b'--b\r\nContent-Disposition: form-data; name="step"; filename="a"\r\n\r\n' + step + b"\r\n--b--\r\n"
        answer = self.get("/convert?pin=medium", form, {"Content-Type": "multipart/form-data; boundary=b"})
        return f"/jobs/{json.loads(answer)['job_id']}"

    def test_a_model_becomes_a_glb_file(self):
        path = self.simulation.home / "a.step"
        self.simulation.control("write_step", path=str(path), size=[10, 4, 2], groups=["MP1", "MP2", "MP3", "MP4"])
        self.simulation.control("settings", conversion_seconds=None)
        job, bad_job = self.submit(path.read_bytes()), self.submit(b"nothing")
        self.assertEqual(json.loads(self.get(job)), {"status": "processing"})
        self.simulation.control("settings", conversion_seconds=0)
        self.assertEqual(json.loads(self.get(bad_job))["status"], "error")
        self.assertTrue(json.loads(self.get(job))["molecule_anchored"])
        glb = self.get(f"{job}/result")
        magic, version, size, text_size = struct.unpack("<4sIII", glb[:16])
        self.assertEqual((magic, version, size), (b"glTF", 2, len(glb)))
        [points] = json.loads(glb[20:20 + text_size])["accessors"]
        self.assertEqual([round(1000 * metres, 3) for metres in points["max"]], [5, 2, 2])
        self.assertEqual(len(glb), 28 + text_size + 12 * points["count"])


if __name__ == "__main__":
    unittest.main()
