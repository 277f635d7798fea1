import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { CoreConfigConstants } from '../src/configconstants';
import { build } from './build';
import { ROOT, WWW, filesBelow, packagesOf } from './files';
import { installPackages } from './install.mjs';

const PROJECTS = join(ROOT, 'dist/phone');
/** The application as it lies in the project for Android, with the plugins' scripts. */
export const ANDROID_WWW = join(PROJECTS, 'platforms/android/app/src/main/assets/www');
const ANDROID = join(PROJECTS, 'platforms/android');
const MANIFEST = 'app/src/main/AndroidManifest.xml';
/** Sites without a certificate, and nothing of the user's in copies that others keep. */
const NEEDED = ['android:usesCleartextTraffic="true"', 'android:allowBackup="false"'];
const BRIDGE_OF_ANDROID = 'CordovaLib/src/org/apache/cordova/CordovaBridge.java';
const IOS = join(PROJECTS, 'platforms/ios');
const BRIDGE_OF_IOS = 'packages/cordova-ios/CordovaLib/Classes/Private/Plugins/CDVWebViewEngine/CDVWebViewEngine.m';

/** What only a browser asks for: on a phone the files are there anyway, and the plugin has its own database engine. */
const ONLY_FOR_BROWSERS = /[\\/](service-worker\.js|assets[\\/]manifest\.json|assets[\\/]sqlite)$/;

/**
 * Makes complete projects for Android and iOS from the built application.
 *
 * @param platforms All of them when it is empty.
 */
export async function makePhoneProjects(platforms: string[] = []): Promise<void> {
  await build();
  takeConfiguration();
  installPackages(PROJECTS);
  takeApplication();
  execFileSync(process.execPath, ['node_modules/cordova/bin/cordova', 'prepare', ...platforms], {
    cwd: PROJECTS,
    stdio: ['ignore', 'ignore', 'inherit'],
    // One plugin fetches the source of its engine.
    env: { ...process.env, npm_config_ignore_scripts: 'true', npm_config_audit: 'false' },
  });

  // Pages that others have made stand in frames, and the bridge would take orders from them.
  if (existsSync(ANDROID)) {
    // Several parts of the configuration change this file, and one can undo another.
    const manifest = readFileSync(join(ANDROID, MANIFEST), 'utf8');
    const missing = NEEDED.filter((attribute) => !manifest.includes(attribute));
    if (missing.length) {
      throw new Error(`${MANIFEST} lacks ${missing.join(' and ')}`);
    }
    change(join(ANDROID, BRIDGE_OF_ANDROID), [
      [
        /(String promptOnJsPrompt\([^)]*\) \{\n)( *if \(!pluginManager[^}]*\}\n)?/,
        '$1        if (!pluginManager.shouldAllowBridgeAccess(origin)) {\n            return null;\n        }\n',
      ],
      // Whoever guesses would cut the application off. Slowly they need a year.
      [
        /(possibly from malicious code\.[^;]*;\n)[^}]*\}/,
        '$1            android.os.SystemClock.sleep(10);\n            return false;\n        }',
      ],
    ]);
  }
  if (existsSync(IOS)) {
    change(join(IOS, BRIDGE_OF_IOS), [
      [
        /if \((!message\.frameInfo\.isMainFrame \|\| )?(!\[message\.name isEqualToString:CDV_BRIDGE_NAME\])\)/,
        'if (!message.frameInfo.isMainFrame || $2)',
      ],
    ]);
  }
}

/** Projects keep what an earlier configuration has put into them, so another one begins anew. */
function takeConfiguration(): void {
  const files = filesBelow('phone');
  const { versionname, versioncode } = CoreConfigConstants;
  const version = `version="${versionname}" android-versionCode="${versioncode}" ios-CFBundleVersion="${versioncode}"`;
  const hash = createHash('sha256').update(version);
  files.forEach((file) => hash.update(file).update(readFileSync(join(ROOT, file))));
  const configuration = hash.digest('hex');
  const stamp = join(PROJECTS, '.configuration');

  if (!existsSync(stamp) || readFileSync(stamp, 'utf8') !== configuration) {
    ['platforms', 'plugins'].forEach((made) => rmSync(join(PROJECTS, made), { recursive: true, force: true }));
    mkdirSync(PROJECTS, { recursive: true });
    cpSync(join(ROOT, 'phone'), PROJECTS, { recursive: true });
    change(join(PROJECTS, 'config.xml'), [[/<widget /, `$&${version} `]]);
    // Without the maker's account the plugin can't be built.
    if (files.includes('phone/google-services.json')) {
      change(join(PROJECTS, 'package.json'), [[/"plugins": {/, '$& "@havesource/cordova-plugin-push": {},']]);
      change(join(PROJECTS, 'config.xml'), [
        [
          /<platform name="android">/,
          '$&<resource-file src="google-services.json" target="app/google-services.json" />',
        ],
      ]);
    }
    writeFileSync(stamp, configuration);
  }
}

function takeApplication(): void {
  const www = join(PROJECTS, 'www');
  const filter = (path: string): boolean => !ONLY_FOR_BROWSERS.test(path);
  rmSync(www, { recursive: true, force: true });
  cpSync(WWW, www, { recursive: true, filter });
  cpSync(packagesOf(WWW), join(www, 'packages'), { recursive: true, filter });
  change(join(www, 'index.html'), [
    [/<title>[^<]*/, '<title>Calvenor'],
    [/<link rel="manifest"[^>]*>/, ''],
    [/<script id="databases">[^]*?<\/script>/, ''],
    // The bridge replaces `addEventListener` and `FileReader`. Behind the framework's zone, what it passes on stays in
    // the zone; in front of the application, the application finds it. Deferred scripts and modules keep their order.
    [/<script src="polyfills-[^"]*" type="module"><\/script>/, '$&<script src="cordova.js" defer></script>'],
  ]);
}

function change(file: string, changes: [from: RegExp, to: string][]): void {
  const text = changes.reduce(
    (changed, [from, to]) => {
      if (!from.test(changed)) {
        throw new Error(`${file} is not what it was: it has no ${from}`);
      }

      return changed.replace(from, to);
    },
    readFileSync(file, 'utf8'),
  );
  writeFileSync(file, text);
}

if (import.meta.filename === process.argv[1]) {
  await makePhoneProjects(process.argv.slice(2));
  console.log(`The projects lie in ${join(PROJECTS, 'platforms')}`);
}
