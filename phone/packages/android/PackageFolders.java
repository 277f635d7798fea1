package org.calvenor.packages;

import java.io.ByteArrayInputStream;
import java.io.File;
import java.io.FileInputStream;
import java.io.FileNotFoundException;
import java.io.FilterInputStream;
import java.io.IOException;
import java.io.InputStream;
import java.net.URLConnection;
import java.nio.ByteBuffer;
import java.nio.CharBuffer;
import java.nio.charset.CharacterCodingException;
import java.nio.charset.Charset;
import java.nio.charset.CharsetDecoder;
import java.nio.charset.CoderResult;
import java.util.Comparator;
import java.util.HashMap;
import java.util.Locale;
import java.util.Map;
import java.util.TreeMap;
import java.util.concurrent.ConcurrentHashMap;
import java.util.regex.Matcher;
import java.util.regex.Pattern;

/**
 * Answers for the files of packages, each out of its own folders. It knows nothing of Android, so that it can be tested
 * anywhere (`PackageFoldersTest`).
 */
final class PackageFolders {
    /** Files that come with the application. */
    interface OwnFiles {
        InputStream open(String path) throws IOException;
    }

    static final class Answer {
        final int status;
        final String reason;
        final String type;
        final Map<String, String> headers = new HashMap<>();
        final InputStream body;

        private Answer(int status, String reason, String type, InputStream body) {
            this.status = status;
            this.reason = reason;
            this.type = type;
            this.body = body;
        }
    }

    private static final Charset UTF_8 = Charset.forName("UTF-8");
    private static final Pattern PACKAGE = Pattern.compile("package/([^/]+)/(.+)");
    private static final Pattern RANGE = Pattern.compile("bytes=(\\d{0,18})-(\\d{0,18})");
    private static final Pattern TEXT = Pattern.compile("text/.*|.*(javascript|json|xml).*");
    private static final String ASSETS = "assets/";
    private static final int SAMPLE_SIZE = 65536;
    /** What browsers refuse to run or to show under another type, and systems don't always know. */
    private static final Map<String, String> TYPES = new HashMap<>();

    static {
        String[] types = {
            "text/html html htm", "text/css css", "text/javascript js mjs", "application/json json map",
            "application/wasm wasm", "application/xml xml xsd dtd", "application/xhtml+xml xhtml", "text/plain txt",
            "text/vtt vtt", "image/svg+xml svg", "image/png png", "image/jpeg jpg jpeg", "image/gif gif",
            "image/webp webp", "image/avif avif", "font/woff woff", "font/woff2 woff2", "font/ttf ttf", "font/otf otf",
            "video/mp4 mp4 m4v", "video/webm webm", "video/quicktime mov", "audio/mpeg mp3", "audio/mp4 m4a",
            "audio/ogg ogg oga", "audio/wav wav", "application/pdf pdf",
        };
        for (String line : types) {
            String[] words = line.split(" ");
            for (int i = 1; i < words.length; i++) {
                TYPES.put(words[i], words[0]);
            }
        }
    }

    /** The folders of each package by the paths at which it finds them, the longest first. */
    private final Map<String, TreeMap<String, String>> packages = new ConcurrentHashMap<>();
    private final File storage;
    private final OwnFiles own;
    private final String application;

    /** @param application Its origin. Nothing else may show a package in a frame. */
    PackageFolders(File storage, OwnFiles own, String application) {
        this.storage = storage;
        this.own = own;
        this.application = application;
    }

    /**
     * @param name Of the host and of the package on it.
     * @param folders As `PackageFolders` in `src/platform/packages/places.ts`. The package's own may be a single page.
     */
    void open(String host, String name, Map<String, String> folders) throws IOException {
        TreeMap<String, String> sorted = new TreeMap<>(Comparator.comparingInt(String::length).reversed().thenComparing(Comparator.naturalOrder()));
        for (Map.Entry<String, String> folder : folders.entrySet()) {
            if (!folder.getValue().startsWith(ASSETS)) {
                placeOf(folder.getValue());
            }
            sorted.put(folder.getKey(), folder.getValue());
        }
        packages.put(host + "/" + name, sorted);
    }

    /**
     * @param path As it stands in the address.
     * @param range As the browser sends it.
     */
    Answer answer(String host, String path, String range) {
        try {
            String wanted = decode(path);
            Matcher inPackage = PACKAGE.matcher(wanted);
            Answer answer;
            if (inPackage.matches()) {
                answer = answerPackage(packages.get(host + "/" + inPackage.group(1)), inPackage.group(2), range);
                protect(answer, "'self' " + application);
            } else {
                answer = answerOwn("packages/" + wanted);
                protect(answer, application);
            }

            return answer;
        } catch (IOException error) {
            byte[] text = "There is no such file".getBytes(UTF_8);

            return new Answer(404, "Not Found", "text/plain", new ByteArrayInputStream(text));
        }
    }

    private Answer answerPackage(Map<String, String> folders, String path, String range) throws IOException {
        for (Map.Entry<String, String> folder : folders == null ? new TreeMap<String, String>().entrySet() : folders.entrySet()) {
            String name = folder.getKey();
            if (name.isEmpty() || path.startsWith(name + "/")) {
                String below = name.isEmpty() ? path : path.substring(name.length() + 1);

                return folder.getValue().startsWith(ASSETS)
                    ? answerOwn(folder.getValue() + "/" + below)
                    : answerFile(find(placeOf(folder.getValue()), below), range);
            }
        }
        throw new FileNotFoundException();
    }

    private Answer answerOwn(String path) throws IOException {
        String type = typeOf(path);

        return new Answer(200, "OK", TEXT.matcher(type).matches() ? type + "; charset=utf-8" : type, own.open(path));
    }

    private File placeOf(String path) throws IOException {
        File place = new File(storage, path).getCanonicalFile();
        if (!isBelow(place, storage.getCanonicalFile())) {
            throw new FileNotFoundException("Packages lie below the storage");
        }

        return place;
    }

    private static void protect(Answer answer, String ancestors) {
        answer.headers.put("Cache-Control", "no-cache");
        answer.headers.put("Origin-Agent-Cluster", "?1");
        answer.headers.put("Permissions-Policy", "unload=(self)");
        answer.headers.put("X-Content-Type-Options", "nosniff");
        // As a page from https, which loads nothing from http. The application's own address is one, with all its files.
        answer.headers.put(
            "Content-Security-Policy",
            "default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob: https: wss:; frame-ancestors " + ancestors
        );
    }

    /** The names in the path of an address. None of them may lead to another folder. */
    private static String decode(String path) throws FileNotFoundException {
        StringBuilder decoded = new StringBuilder();
        for (String part : path.substring(1).split("/", -1)) {
            String name = decodePart(part);
            if (name.isEmpty() || name.equals(".") || name.equals("..") || name.indexOf('/') >= 0 || name.indexOf('\0') >= 0) {
                throw new FileNotFoundException();
            }
            decoded.append(decoded.length() > 0 ? "/" : "").append(name);
        }

        return decoded.toString();
    }

    /** What isn't encoded stays as it is, such as "100%.png". */
    private static String decodePart(String part) {
        byte[] bytes = part.getBytes(UTF_8);
        ByteBuffer decoded = ByteBuffer.allocate(bytes.length);
        for (int i = 0; i < bytes.length; i++) {
            if (bytes[i] == '%') {
                int high = i + 2 < bytes.length ? Character.digit(bytes[i + 1], 16) : -1;
                int low = i + 2 < bytes.length ? Character.digit(bytes[i + 2], 16) : -1;
                if (high < 0 || low < 0) {
                    return part;
                }
                decoded.put((byte) (high * 16 + low));
                i += 2;
            } else {
                decoded.put(bytes[i]);
            }
        }
        decoded.flip();
        try {
            return UTF_8.newDecoder().decode(decoded).toString();
        } catch (CharacterCodingException error) {
            return part;
        }
    }

    private static File find(File place, String path) throws IOException {
        // Also a link in the package leads nowhere else.
        File file = (place.isFile() ? new File(place.getParentFile(), path) : new File(place, path)).getCanonicalFile();
        if (!file.isFile() || !(place.isFile() ? file.equals(place) : isBelow(file, place))) {
            throw new FileNotFoundException();
        }

        return file;
    }

    private static boolean isBelow(File file, File folder) {
        return file.getPath().startsWith(folder.getPath() + File.separator);
    }

    private static Answer answerFile(File file, String header) throws IOException {
        long size = file.length();
        String type = typeOf(file.getName());
        if (TEXT.matcher(type).matches() && isUtf8(file)) {
            // Old pages in other encodings say it themselves.
            type += "; charset=utf-8";
        }
        Matcher range = RANGE.matcher(header == null ? "" : header);
        Answer answer;
        if (!range.matches() || range.group(1).isEmpty() && range.group(2).isEmpty()) {
            answer = new Answer(200, "OK", type, new FileInputStream(file));
        } else {
            boolean isEnd = range.group(1).isEmpty();
            long last = range.group(2).isEmpty() ? size : Long.parseLong(range.group(2));
            long start = isEnd ? Math.max(0, size - last) : Long.parseLong(range.group(1));
            long end = isEnd ? size : Math.min(size, last + 1);
            if (start >= end) {
                answer = new Answer(416, "Range Not Satisfiable", type, new ByteArrayInputStream(new byte[0]));
                answer.headers.put("Content-Range", "bytes */" + size);
            } else {
                // The web view itself skips what lies before the part.
                answer = new Answer(206, "Partial Content", type, new Beginning(new FileInputStream(file), end));
                answer.headers.put("Content-Range", "bytes " + start + "-" + (end - 1) + "/" + size);
            }
        }
        answer.headers.put("Accept-Ranges", "bytes");

        return answer;
    }

    private static String typeOf(String name) {
        String type = TYPES.get(name.substring(name.lastIndexOf('.') + 1).toLowerCase(Locale.ROOT));
        String guess = type == null ? URLConnection.guessContentTypeFromName(name) : type;

        return guess == null ? "application/octet-stream" : guess;
    }

    private static boolean isUtf8(File file) throws IOException {
        ByteBuffer sample = ByteBuffer.allocate(SAMPLE_SIZE);
        try (InputStream stream = new FileInputStream(file)) {
            int count;
            while (sample.hasRemaining() && (count = stream.read(sample.array(), sample.position(), sample.remaining())) > 0) {
                sample.position(sample.position() + count);
            }
        }
        sample.flip();
        CharsetDecoder decoder = UTF_8.newDecoder();
        // The sample may end in the middle of a letter.
        CoderResult result = decoder.decode(sample, CharBuffer.allocate(SAMPLE_SIZE), false);

        return !result.isError();
    }

    /** A file up to some place. */
    private static final class Beginning extends FilterInputStream {
        private long left;

        Beginning(InputStream file, long length) {
            super(file);
            left = length;
        }

        @Override
        public int read() throws IOException {
            int value = left > 0 ? super.read() : -1;
            left -= value < 0 ? 0 : 1;

            return value;
        }

        @Override
        public int read(byte[] target, int offset, int length) throws IOException {
            int count = left > 0 ? super.read(target, offset, (int) Math.min(length, left)) : -1;
            left -= Math.max(0, count);

            return count;
        }

        @Override
        public long skip(long count) throws IOException {
            long skipped = super.skip(Math.min(count, left));
            left -= skipped;

            return skipped;
        }

        @Override
        public int available() throws IOException {
            return (int) Math.min(super.available(), left);
        }
    }
}
