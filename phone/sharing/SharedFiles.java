package org.calvenor.sharing;

import android.content.ContentResolver;
import android.content.Intent;
import android.database.Cursor;
import android.net.Uri;
import android.provider.OpenableColumns;

import org.apache.cordova.CallbackContext;
import org.apache.cordova.CordovaPlugin;
import org.apache.cordova.PluginResult;
import org.json.JSONArray;

import java.io.File;
import java.io.FileOutputStream;
import java.io.IOException;
import java.io.InputStream;
import java.io.OutputStream;
import java.util.ArrayList;
import java.util.List;
import java.util.UUID;

/** Copies what other programs share into the application's inbox, and tells the application that it is there. */
public class SharedFiles extends CordovaPlugin {
    /** Less has to stay free on the device, in bytes. */
    private static final long RESERVE = 100L * 1024 * 1024;
    /** A file is called so until all of it is there: the application looks into the inbox meanwhile. */
    private static final String ARRIVING = ".arriving";

    private CallbackContext listener;
    /** What nobody has heard of yet: empty, or what has kept files from arriving. */
    private String news;

    @Override
    protected void pluginInitialize() {
        take(cordova.getActivity().getIntent());
    }

    @Override
    public void onNewIntent(Intent intent) {
        take(intent);
    }

    @Override
    public boolean execute(String action, JSONArray args, CallbackContext callback) {
        if (!action.equals("watch")) {
            return false;
        }
        PluginResult waiting = new PluginResult(PluginResult.Status.NO_RESULT);
        waiting.setKeepCallback(true);
        callback.sendPluginResult(waiting);
        synchronized (this) {
            listener = callback;
            if (news != null) {
                tell(news);
            }
        }
        return true;
    }

    private void take(Intent intent) {
        final List<Uri> addresses = findAddresses(intent);
        if (addresses.isEmpty()) {
            return;
        }
        // The system hands it over again when the screen is made anew.
        intent.setAction(Intent.ACTION_MAIN);
        intent.removeExtra(Intent.EXTRA_STREAM);

        cordova.getThreadPool().execute(() -> {
            File inbox = new File(cordova.getContext().getFilesDir(), "inbox");
            List<File> copies = new ArrayList<>();
            String problem = "";
            try {
                for (Uri address : addresses) {
                    // Some may have the same name.
                    File copy = new File(new File(inbox, UUID.randomUUID().toString()), ARRIVING);
                    copies.add(copy);
                    copy(address, copy);
                }
                for (int index = 0; index < copies.size(); index++) {
                    File whole = new File(copies.get(index).getParentFile(), findName(addresses.get(index)));
                    if (!copies.get(index).renameTo(whole)) {
                        throw new IOException("A file could not be named");
                    }
                    copies.set(index, whole);
                }
            } catch (Exception error) {
                problem = inbox.getUsableSpace() < RESERVE ? "space" : "other";
                for (File copy : copies) {
                    copy.delete();
                    copy.getParentFile().delete();
                }
            }
            tell(problem);
        });
    }

    private List<Uri> findAddresses(Intent intent) {
        List<Uri> found = new ArrayList<>();
        String action = intent == null ? null : intent.getAction();
        boolean isOld = intent != null && (intent.getFlags() & Intent.FLAG_ACTIVITY_LAUNCHED_FROM_HISTORY) != 0;
        if (isOld) {
            return found;
        }
        if (Intent.ACTION_SEND.equals(action)) {
            found.add(intent.<Uri>getParcelableExtra(Intent.EXTRA_STREAM));
        } else if (Intent.ACTION_SEND_MULTIPLE.equals(action)) {
            List<Uri> several = intent.getParcelableArrayListExtra(Intent.EXTRA_STREAM);
            if (several != null) {
                found.addAll(several);
            }
        }
        // Other addresses could name the application's own files, which the other program may not read.
        String own = cordova.getContext().getPackageName();
        found.removeIf(address -> address == null
            || !ContentResolver.SCHEME_CONTENT.equals(address.getScheme())
            || address.getAuthority() == null
            || address.getAuthority().contains(own));
        return found;
    }

    private void copy(Uri address, File target) throws IOException {
        if (!target.getParentFile().mkdirs()) {
            throw new IOException("There is no inbox");
        }
        try (
            InputStream from = cordova.getContext().getContentResolver().openInputStream(address);
            OutputStream to = new FileOutputStream(target)
        ) {
            byte[] piece = new byte[65536];
            for (int size = from.read(piece); size >= 0; size = from.read(piece)) {
                if (target.getUsableSpace() < RESERVE) {
                    throw new IOException("The device is full");
                }
                to.write(piece, 0, size);
            }
        }
    }

    /** No name leads out of the folder, and the bridge for files refuses some characters. */
    private String findName(Uri address) {
        String name = null;
        String[] columns = { OpenableColumns.DISPLAY_NAME };
        try (Cursor row = cordova.getContext().getContentResolver().query(address, columns, null, null, null)) {
            if (row != null && row.moveToFirst()) {
                name = row.getString(0);
            }
        }
        String clean = (name == null ? String.valueOf(address.getLastPathSegment()) : name)
            .replaceAll("[\\\\/:*?\"<>|\\p{Cntrl}]+", "-")
            .replaceAll("^\\.+", "");
        return clean.isEmpty() ? "file" : clean;
    }

    private synchronized void tell(String problem) {
        news = problem;
        if (listener != null) {
            PluginResult result = new PluginResult(PluginResult.Status.OK, problem);
            result.setKeepCallback(true);
            listener.sendPluginResult(result);
            news = null;
        }
    }
}
