"""Who may talk to the add-in: programs on this machine, and no web page from elsewhere."""

import ipaddress
import socket
from urllib.parse import urlsplit


def refusal(client_address, headers):
    """Why a request is refused, or None.

    A web page can post to a loopback port. Its browser then names the page's site in `Origin`, which may be this
    machine; a page that had its own name point to this machine is given away by `Host`.
    """
    if not is_loopback(client_address):
        return "Only programs on this machine may call the add-in."
    origin = headers.get("Origin")
    if origin is not None and not is_loopback(host_of(origin)):
        return f"Web pages may not call the add-in (Origin {origin})."
    host = headers.get("Host")
    if host is not None and not is_own_host(host_of("//" + host)):
        return f"The add-in doesn't answer to the name {host}."
    return None


def host_of(address):
    try:
        return (urlsplit(address).hostname or "").rstrip(".")
    except ValueError:
        return ""


def is_loopback(host):
    try:
        return host == "localhost" or ipaddress.ip_address(host).is_loopback
    except ValueError:
        return False


def is_own_host(host):
    try:
        ipaddress.ip_address(host)
        return True
    except ValueError:
        return host in ("localhost", socket.gethostname().lower())
