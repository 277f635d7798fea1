package org.calvenor.packages;

import android.net.Uri;
import android.webkit.WebResourceRequest;
import android.webkit.WebResourceResponse;
import android.webkit.WebView;

import org.apache.cordova.CallbackContext;
import org.apache.cordova.CordovaPlugin;
import org.apache.cordova.engine.SystemWebViewClient;
import org.apache.cordova.engine.SystemWebViewEngine;
import org.json.JSONArray;
import org.json.JSONException;
import org.json.JSONObject;

import java.util.HashMap;
import java.util.Iterator;
import java.util.Locale;
import java.util.Map;
import java.util.TreeMap;

/** Answers the hosts on which packages run: every name below the application's own. */
public class PackageHosts extends CordovaPlugin {
    private PackageFolders folders;
    private String scheme;
    /** What the hosts of packages end with: a dot and the application's own. */
    private String domain;

    /** It starts with the application, before the first page. */
    @Override
    protected void pluginInitialize() {
        scheme = preferences.getString("scheme", "https").toLowerCase(Locale.ROOT);
        String hostname = preferences.getString("hostname", "localhost").toLowerCase(Locale.ROOT);
        domain = "." + hostname;
        folders = new PackageFolders(
            cordova.getContext().getFilesDir(),
            path -> cordova.getContext().getAssets().open("www/" + path),
            scheme + "://" + hostname
        );
        ((WebView) webView.getView()).setWebViewClient(new Client((SystemWebViewEngine) webView.getEngine()));
    }

    @Override
    public boolean execute(String action, JSONArray args, CallbackContext callback) throws JSONException {
        if (!action.equals("open")) {
            return false;
        }
        try {
            JSONObject given = args.getJSONObject(2);
            Map<String, String> paths = new HashMap<>();
            for (Iterator<String> names = given.keys(); names.hasNext();) {
                String name = names.next();
                paths.put(name, given.getString(name));
            }
            folders.open(args.getString(0), args.getString(1), paths);
            callback.success();
        } catch (Exception error) {
            callback.error(error.toString());
        }

        return true;
    }

    private final class Client extends SystemWebViewClient {
        Client(SystemWebViewEngine engine) {
            super(engine);
        }

        @Override
        public WebResourceResponse shouldInterceptRequest(WebView view, WebResourceRequest request) {
            Uri url = request.getUrl();
            String host = url.getHost();
            if (host == null || !host.endsWith(domain)) {
                return protect(url, super.shouldInterceptRequest(view, request));
            }
            // Another scheme or port would be another origin.
            boolean isOurs = scheme.equals(url.getScheme()) && url.getPort() == -1;
            String path = url.getEncodedPath();
            Map<String, String> headers = new TreeMap<>(String.CASE_INSENSITIVE_ORDER);
            headers.putAll(request.getRequestHeaders());
            PackageFolders.Answer answer = folders.answer(
                isOurs ? host : "",
                path == null || path.isEmpty() ? "/" : path,
                headers.get("Range")
            );

            return new WebResourceResponse(answer.type, null, answer.status, answer.reason, answer.headers, answer.body);
        }

        /**
         * Whoever stands in a frame can lead that frame to the application's own address. There a stored page must not run
         * scripts, which would have everything, and the application must not start a second time.
         */
        private WebResourceResponse protect(Uri url, WebResourceResponse response) {
            if (response != null) {
                boolean isStored = String.valueOf(url.getPath()).startsWith("/__cdvfile_");
                Map<String, String> headers = new HashMap<>();
                if (response.getResponseHeaders() != null) {
                    headers.putAll(response.getResponseHeaders());
                }
                headers.put("Content-Security-Policy", isStored ? "sandbox allow-same-origin" : "frame-ancestors 'none'");
                response.setResponseHeaders(headers);
            }

            return response;
        }
    }
}
