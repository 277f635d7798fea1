package org.calvenor.packages;

import java.io.ByteArrayInputStream;
import java.io.ByteArrayOutputStream;
import java.io.FileNotFoundException;
import java.io.InputStream;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.Collections;
import java.util.HashMap;
import java.util.Map;
import java.util.Objects;

/** Tries awkward addresses on the file logic for Android, in an ordinary JVM. `src/testing/phone/packages.test.ts` runs it. */
public class PackageFoldersTest {
    private static int passed;
    private static int failed;
    private static PackageFolders folders;

    public static void main(String[] args) throws Exception {
        Path storage = Files.createTempDirectory("storage");
        write(storage, "secret.txt", "secret");
        write(storage, "sites/a/packages/7-one/index.html", "<p>Größe");
        write(storage, "sites/a/packages/7-one/old.html", new byte[] {'G', 'r', (byte) 0xF6});
        write(storage, "sites/a/packages/7-one/100 % #1+2.html", "percent");
        write(storage, "sites/a/packages/7-one/50%.html", "half");
        write(storage, "sites/a/packages/7-one/sub/film.MP4", "0123456789");
        write(storage, "sites/a/packages/7-one/empty.mp4", "");
        write(storage, "sites/a/packages/7-one/a.mjs", "export {}");
        write(storage, "sites/a/packages/7-one/a.wasm", "");
        write(storage, "sites/a/packages/7-one/دليل.html", "Arabic");
        write(storage, "sites/a/packages/7-one-more/index.html", "another package");
        write(storage, "sites/a/libraries/Text-1.2/text.js", "Text 1.2");
        write(storage, "sites/a/libraries/Other-1.0/a.js", "Other 1.0");
        Path folder = storage.resolve("sites/a/packages/7-one");
        Files.createSymbolicLink(folder.resolve("out.txt"), storage.resolve("secret.txt"));
        Files.createSymbolicLink(folder.resolve("up"), storage);
        Files.createSymbolicLink(folder.resolve("within.html"), folder.resolve("index.html"));

        folders = new PackageFolders(storage.toFile(), PackageFoldersTest::openOwn, "http://localhost");
        Map<String, String> places = new HashMap<>();
        places.put("", "sites/a/packages/7-one");
        places.put("libraries/Text", "sites/a/libraries/Text-1.2");
        places.put("player", "assets/player");
        folders.open("lesson.localhost", "1", places);
        folders.open("single.localhost", "1", Collections.singletonMap("", "sites/a/packages/7-one/index.html"));

        for (String path : new String[] {"", ".", "..", "../x", "sites/../..", "sites/a/packages/7-one/up"}) {
            String result = "opened";
            try {
                folders.open("x.localhost", "1", Collections.singletonMap("", path));
            } catch (FileNotFoundException error) {
                result = "refused";
            }
            is("opening '" + path + "'", "refused", result);
        }

        is("a page", "200 text/html; charset=utf-8 <p>Größe", get("index.html"));
        is("an old page", "200 text/html", get("old.html").substring(0, 13));
        is("percent", "200 text/html; charset=utf-8 percent", get("100%20%25%20%231+2.html"));
        is("percent that isn't encoded", "200 text/html; charset=utf-8 half", get("50%.html"));
        is("Arabic", "200 text/html; charset=utf-8 Arabic", get("%D8%AF%D9%84%D9%8A%D9%84.html"));
        is("a module", "200 text/javascript; charset=utf-8 export {}", get("a.mjs"));
        is("wasm", "200 application/wasm ", get("a.wasm"));
        is("a link within", "200 text/html; charset=utf-8 <p>Größe", get("within.html"));

        for (String path : new String[] {
            "../../../../secret.txt", "..%2F..%2F..%2F..%2Fsecret.txt", "%2e%2e/%2e%2e/%2E%2E/%2e%2e/secret.txt",
            "%2e%2e%2f7-one-more%2findex.html", "../7-one-more/index.html", "..\\..\\..\\..\\secret.txt",
            "..%5C..%5Csecret.txt", "out.txt", "up/secret.txt", "up/sites/a/packages/7-one-more/index.html",
            "%252e%252e/%252e%252e/secret.txt", "index.html%00.png", "%00", "", ".", "sub", "sub/", "sub//film.MP4",
            "/index.html", "index.html/", "index.html/..", "%C0%AE%C0%AE/secret.txt", "missing.html", "INDEX.HTML",
        }) {
            is("/" + path, "404", get(path));
        }
        for (String path : new String[] {
            "/", "//", "/package", "/package/", "/package/1", "/package/1/", "/package//index.html", "/index.html",
            "/../secret.txt", "/%2e%2e/secret.txt", "/..%2Fsecret.txt", "/package/../frame.html", "/cordova.js",
        }) {
            is(path, "404", show(folders.answer("lesson.localhost", path, null)));
        }
        is("the frame", "200 text/html; charset=utf-8 the frame", show(folders.answer("lesson.localhost", "/frame.html", null)));
        is("no host", "404", show(folders.answer("", "/package/1/index.html", null)));

        String film = "sub/film.MP4";
        is("a film", "200 video/mp4 0123456789", get(film));
        is("from the start", "206 0-9/10 0123456789", part(film, "bytes=0-"));
        is("from the middle", "206 4-9/10 456789", part(film, "bytes=4-"));
        is("a part", "206 4-5/10 45", part(film, "bytes=4-5"));
        is("one byte", "206 9-9/10 9", part(film, "bytes=9-9"));
        is("beyond the end", "206 4-9/10 456789", part(film, "bytes=4-999999999999999999"));
        is("the last three", "206 7-9/10 789", part(film, "bytes=-3"));
        is("more than there is", "206 0-9/10 0123456789", part(film, "bytes=-30"));
        is("after the end", "416 */10 ", part(film, "bytes=10-"));
        is("none of the end", "416 */10 ", part(film, "bytes=-0"));
        is("backwards", "416 */10 ", part(film, "bytes=5-4"));
        is("of nothing", "416 */0 ", part("empty.mp4", "bytes=0-"));
        for (String range : new String[] {"bytes=-", "bytes=a-b", "bytes=0-1,3-4", "bytes=99999999999999999999-", "lines=0-1"}) {
            is(range, "200 null 0123456789", part(film, range));
        }

        PackageFolders.Answer page = folders.answer("lesson.localhost", "/package/1/index.html", null);
        is("who may show a page", true, page.headers.get("Content-Security-Policy").endsWith("frame-ancestors 'self' http://localhost"));
        is("types count", "nosniff", page.headers.get("X-Content-Type-Options"));
        is("a thread of its own", "?1", page.headers.get("Origin-Agent-Cluster"));

        is("a single page", "200 text/html; charset=utf-8 <p>Größe", show(folders.answer("single.localhost", "/package/1/index.html", null)));
        is("what lies beside it", "404", show(folders.answer("single.localhost", "/package/1/old.html", null)));
        is("a link to it", "200", show(folders.answer("single.localhost", "/package/1/within.html", null)).substring(0, 3));

        is("a further folder", "200 text/javascript; charset=utf-8 Text 1.2", get("libraries/Text/text.js"));
        is("what lies beside it", "404", get("libraries/Text/..%2FOther-1.0%2Fa.js"));
        is("one that has no name here", "404", get("libraries/Other-1.0/a.js"));
        is("an asset", "200 text/css; charset=utf-8 the player", get("player/main.css"));
        is("what lies beside the assets", "404", get("player/..%2F..%2Findex.html"));
        is("another package", "404", show(folders.answer("lesson.localhost", "/package/2/index.html", null)));
        is("the same on another host", "404", show(folders.answer("x.localhost", "/package/1/index.html", null)));

        System.out.println(passed + " passed, " + failed + " failed");
        System.exit(failed > 0 ? 1 : 0);
    }

    private static InputStream openOwn(String path) throws FileNotFoundException {
        switch (path) {
            case "packages/frame.html":
                return new ByteArrayInputStream("the frame".getBytes());
            case "assets/player/main.css":
                return new ByteArrayInputStream("the player".getBytes());
            default:
                throw new FileNotFoundException(path);
        }
    }

    private static String get(String path) throws Exception {
        return show(folders.answer("lesson.localhost", "/package/1/" + path, null));
    }

    private static String show(PackageFolders.Answer answer) throws Exception {
        return answer.status == 404 ? "404" : answer.status + " " + answer.type + " " + read(answer.body);
    }

    /** As the web view does it: it skips what lies before the part. */
    private static String part(String path, String range) throws Exception {
        PackageFolders.Answer answer = folders.answer("lesson.localhost", "/package/1/" + path, range);
        String about = answer.headers.get("Content-Range");
        if (answer.status == 206) {
            long start = Long.parseLong(about.substring(6, about.indexOf('-')));
            is("skipping " + range, start, answer.body.skip(start));
        }

        return answer.status + " " + (about == null ? null : about.substring(6)) + " " + read(answer.body);
    }

    private static String read(InputStream stream) throws Exception {
        ByteArrayOutputStream bytes = new ByteArrayOutputStream();
        byte[] buffer = new byte[3];
        for (int count; (count = stream.read(buffer)) > 0; ) {
            bytes.write(buffer, 0, count);
        }
        stream.close();

        return bytes.toString("UTF-8");
    }

    private static void write(Path storage, String path, Object content) throws Exception {
        Path file = storage.resolve(path);
        Files.createDirectories(file.getParent());
        Files.write(file, content instanceof byte[] ? (byte[]) content : ((String) content).getBytes("UTF-8"));
    }

    private static void is(String what, Object expected, Object found) {
        if (Objects.equals(expected, found)) {
            passed++;
        } else {
            failed++;
            System.out.println(what + ": " + found + " instead of " + expected);
        }
    }
}
