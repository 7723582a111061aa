"""The document engine's table for scripts: ops.count_pages(handle) and the like (engine/table/kwpw_ops.def)."""
import ctypes
import os
import re

ROOT = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
RESULTS = {'int': ctypes.c_int, 'kwpw_result': ctypes.c_int, 'const char *': ctypes.c_char_p}


class Ops:
    def __init__(self, build):
        library = ctypes.CDLL(os.path.join(build, 'inst/quorelreader/libQuorelPagewell.so'))
        table = ctypes.c_void_p()
        library.kwpw_load(ctypes.byref(table))
        with open(os.path.join(ROOT, 'engine/table/kwpw_ops.def'), encoding='utf-8') as rows:
            found = [row for row in rows if row.startswith(('KWPW_OP(', 'KWPW_GAP('))]
        members = ctypes.cast(table, ctypes.POINTER(ctypes.c_void_p))
        for place, row in enumerate(found):
            operation = re.match(r'KWPW_OP\(\d+, (\w+), (.*?), \(', row)
            if operation:
                result = RESULTS.get(operation[2], ctypes.c_void_p)
                setattr(self, operation[1], ctypes.CFUNCTYPE(result)(members[place]))
        self.log = ctypes.CFUNCTYPE(None, ctypes.c_char_p)(lambda _: None)
        self.set_log_callback(self.log)
        self.library_init(0, 0)

    def open(self, name):
        """A handle, or None. Arguments that are handles must stay c_void_p."""
        handle = ctypes.c_void_p()
        failed = self.open_document(name.encode(), ctypes.byref(handle), 0)
        return None if failed else handle

    def pixels(self, document, number):
        """A page as the window shows it: size and bytes; None when it cannot be drawn."""
        page = ctypes.c_void_p(self.load_page(document, number))
        picture = ctypes.c_void_p()
        if not page or self.get_page_pixmap(page, ctypes.byref(picture)):
            self.drop_page(page)
            return None
        width, height, depth = (int(ask(picture)) for ask in
                                (self.pixmap_get_width, self.pixmap_get_height, self.pixmap_get_components))
        samples = ctypes.string_at(self.pixmap_get_samples(picture), width * height * depth)
        self.drop_pixmap(document, picture)
        self.drop_page(page)
        return width, height, samples
