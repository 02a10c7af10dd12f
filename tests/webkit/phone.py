#!/usr/bin/python3
"""A phone with WebKit, the engine of every iPhone: a bare window of 390 x 844 that is told over HTTP what to do.

WebDriver won't do here: its sessions are private, and it swallows the file chooser.
Arguments: port, folder of the lasting store (what an installed app keeps), `home` for an app on the home screen.
"""
import ctypes
import json
import sys
import threading
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

import gi

gi.require_version('Gtk', '3.0')
gi.require_version('WebKit2', '4.1')
from gi.repository import GLib, Gtk, WebKit2  # noqa: E402

port, store = int(sys.argv[1]), sys.argv[2]
iphone = ('Mozilla/5.0 (iPhone; CPU iPhone OS 18_5 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) '
          'Version/18.5 Mobile/15E148 Safari/604.1')

context = WebKit2.WebContext.new_with_website_data_manager(
    WebKit2.WebsiteDataManager(base_data_directory=f'{store}/data', base_cache_directory=f'{store}/cache'))
context.set_preferred_languages(['zh-CN'])
settings = WebKit2.Settings(
    user_agent=iphone, enable_media_stream=True, enable_mock_capture_devices=True, enable_mediasource=True,
    enable_page_cache=True, enable_write_console_messages_to_stdout=True, javascript_can_access_clipboard=True,
    media_playback_requires_user_gesture=True,
    # Without a graphics card it would be imitated.
    hardware_acceleration_policy=WebKit2.HardwareAccelerationPolicy.NEVER)
view = WebKit2.WebView(web_context=context, settings=settings)
# Its window has a mouse; a phone has fingers.
answers = {'(pointer: fine)': 'not all', **({'(display-mode: standalone)': 'all'} if 'home' in sys.argv else {})}
view.get_user_content_manager().add_script(WebKit2.UserScript(
    f'const media = matchMedia; window.matchMedia = text => media({json.dumps(answers)}[text] ?? text)',
    WebKit2.UserContentInjectedFrames.ALL_FRAMES, WebKit2.UserScriptInjectionTime.START, None, None))
view.set_size_request(390, 844)
window = Gtk.Window(decorated=False)
window.add(view)
window.show_all()
window.move(0, 0)


def allow(_, request):
    request.allow()
    return True


view.connect('permission-request', allow)

chosen = {'files': [], 'after': 0}


def choose(_, request):
    """People take their time: the files arrive after `after` seconds; none means that they cancelled."""
    files = list(chosen['files'])

    def answer():
        request.select_files(files) if files else request.cancel()
        return False

    GLib.timeout_add(int(chosen['after'] * 1000) or 50, answer)
    return True


view.connect('run-file-chooser', choose)

x11, xtest = ctypes.CDLL('libX11.so.6'), ctypes.CDLL('libXtst.so.6')
x11.XOpenDisplay.restype = ctypes.c_void_p
display = ctypes.c_void_p(x11.XOpenDisplay(None))


def press(x, y, hold, right=0):
    """A real press, or a line drawn to the right: only such a one lets sound play and choosers open."""
    xtest.XTestFakeMotionEvent(display, -1, int(x), int(y), 0)
    xtest.XTestFakeButtonEvent(display, 1, 1, 0)
    x11.XFlush(display)

    def move():
        xtest.XTestFakeMotionEvent(display, -1, int(x + right), int(y), 0)
        x11.XFlush(display)
        return False

    if right:
        GLib.timeout_add(hold // 2, move)

    def release():
        xtest.XTestFakeButtonEvent(display, 1, 0, 0)
        x11.XFlush(display)
        return False

    GLib.timeout_add(hold, release)


def run(told, reply):
    if 'js' in told:
        def done(_, result):
            try:
                value = view.call_async_javascript_function_finish(result)
                reply(None if value.is_undefined() else json.loads(value.to_json(0) or 'null'))
            except Exception as error:
                reply(None, str(error))

        view.call_async_javascript_function(told['js'], -1, None, None, None, None, done)
        return
    if 'go' in told:
        view.load_uri(told['go'])
    if 'reload' in told:
        view.reload()
    if 'back' in told:
        view.go_back()
    if 'press' in told:
        press(*told['press'])
    if 'choose' in told:
        chosen.update(told['choose'])
    reply(None)
    if 'quit' in told:
        Gtk.main_quit()


class Ear(BaseHTTPRequestHandler):
    def do_POST(self):
        told = json.loads(self.rfile.read(int(self.headers['content-length'])))
        heard, out = threading.Event(), {'error': 'no answer'}

        def reply(value=None, error=None):
            out.update(value=value, error=error)
            heard.set()

        GLib.idle_add(lambda: run(told, reply) and False)
        heard.wait(60)
        body = json.dumps(out).encode()
        self.send_response(200)
        self.send_header('content-length', str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def log_message(self, *_):
        pass


threading.Thread(target=ThreadingHTTPServer(('127.0.0.1', port), Ear).serve_forever, daemon=True).start()
Gtk.main()
