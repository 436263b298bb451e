"""Autodesk's cloud as programs reach it over HTTP: signing in (OAuth with PKCE), and files.

The files are those of Fusion's cloud (cloud.py). The user at the simulated desktop approves every sign-in, unless the
settings say otherwise.
"""

import base64
import hashlib
import json
import secrets
from dataclasses import dataclass, field
from urllib.parse import parse_qsl, unquote, urlencode, urlsplit

import clock
from desktop import cloud_files
from options import USER_ID

STARTS = ("/authentication/", "/login", "/userinfo", "/project/v1/", "/data/v1/", "/oss/v2/", "/storage/")
PROFILE = {"sub": USER_ID, "name": "Alex Sample", "email": "alex@example.com"}
_LIFETIME = 3599


@dataclass
class Request:
    method: str
    path: str
    query: dict
    headers: dict
    body: bytes
    origin: str = ""  # The services' own address, for links in answers

    def json(self):
        return json.loads(self.body or b"{}")

    def parts(self):
        """The path's steps, each decoded by itself."""
        return [unquote(part) for part in self.path.strip("/").split("/")]


@dataclass
class Answer:
    status: int
    body: object = None  # A JSON value, or bytes
    headers: dict = field(default_factory=dict)


class Accounts:
    """Who may come in: sign-ins that wait for approval, codes, and tokens."""

    def __init__(self):
        self._requests = {}  # What the login page is about, by its number
        self._codes = {}  # code -> the request that it was given for
        self._live = {}  # access token -> when it expires
        self._refresh = {}  # refresh token -> client id; each is good for one time

    def signed_in(self, request):
        token = request.headers.get("authorization", "").removeprefix("Bearer ")
        return self._live.get(token, 0) > clock.now()

    def expire_tokens(self):
        self._live.clear()

    def authorize(self, query, settings):
        """The first page: sends the browser on to the login, or refuses the application."""
        if not settings["cloud_app_has_product"]:
            text = b"AUTH-001: The client_id specified does not have access to the api product"
            return Answer(400, text)
        is_code_flow = query.get("response_type") == "code" and query.get("code_challenge_method") == "S256"
        needed = ("client_id", "redirect_uri", "scope", "code_challenge", "state")
        if not is_code_flow or not all(query.get(name) for name in needed):
            return Answer(400, {"error": "invalid_request"})
        number = secrets.token_urlsafe(8)
        self._requests[number] = query
        return Answer(302, headers={"Location": f"/login?request={number}"})

    def login(self, query, settings):
        """The page on which the user approves: sends the browser back to the program."""
        request = self._requests.pop(query.get("request"), None)
        if not request:
            return Answer(400, {"error": "expired"})
        back = {"state": request["state"]}
        if settings["approves_cloud"]:
            code = secrets.token_urlsafe(16)
            self._codes[code] = request
            back["code"] = code
        else:
            back["error"] = "access_denied"
        return Answer(302, headers={"Location": f"{request['redirect_uri']}?{urlencode(back)}"})

    def token(self, form):
        if form.get("grant_type") == "refresh_token":
            client = self._refresh.pop(form.get("refresh_token"), None)
            if client is None or client != form.get("client_id"):
                return _refused("The refresh token is invalid or expired.")
            return Answer(200, self.give_tokens(client))
        request = self._codes.pop(form.get("code"), None)
        digest = hashlib.sha256(form.get("code_verifier", "").encode()).digest()
        challenge = base64.urlsafe_b64encode(digest).decode().rstrip("=")
        if not request or request["code_challenge"] != challenge:
            return _refused("The authorization code or its verifier is invalid.")
        if any(request[name] != form.get(name) for name in ("client_id", "redirect_uri")):
            return _refused("The code belongs to another application.")
        return Answer(200, self.give_tokens(request["client_id"]))

    def give_tokens(self, client):
        token, refresh = secrets.token_urlsafe(32), secrets.token_urlsafe(32)
        self._live[token] = clock.now() + _LIFETIME
        self._refresh[refresh] = client
        return {"token_type": "Bearer", "expires_in": _LIFETIME, "refresh_token": refresh, "access_token": token}


def _refused(description):
    return Answer(400, {"error": "invalid_grant", "error_description": description})


class CloudServices:
    def __init__(self, folder):
        self.accounts = Accounts()
        self._files = cloud_files.Files(folder)

    def answer(self, request, settings):
        if request.path == "/authentication/v2/authorize":
            return self.accounts.authorize(request.query, settings)
        if request.path == "/login":
            return self.accounts.login(request.query, settings)
        if request.path == "/authentication/v2/token":
            return self.accounts.token(dict(parse_qsl(request.body.decode())))
        if request.path.startswith("/storage/"):
            return Answer(*self._files.storage(request))
        if not (settings["cloud_takes_tokens"] and self.accounts.signed_in(request)):
            return Answer(401, {"developerMessage": "The token is not valid or expired.", "errorCode": "AUTH-006"})
        if request.path == "/userinfo":
            return Answer(200, PROFILE)
        return Answer(*self._files.answer(request, settings))


def request_from(method, target, headers, body, origin):
    address = urlsplit(target)
    lower = {name.lower(): value for name, value in headers.items()}
    return Request(method, address.path, dict(parse_qsl(address.query)), lower, body, origin)
