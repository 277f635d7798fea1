import { type Socket, connect } from 'node:net';

const { env } = process;
/** The docks know the application by the file that puts it into the menus. */
const APPLICATION = 'application://calvenor.localhost__start.desktop';
const VERSION = 1;
const LITTLE_ENDIAN = 'l'.charCodeAt(0);
const CALL = 1;
const SIGNAL = 4;

let bus: Socket | undefined;

/**
 * Shows a number on the application's icon in the docks of Linux desktops, which forget it when this process ends.
 *
 * @returns Whether there is a message bus to tell them.
 */
export function showBadge(count: number): boolean {
  bus ??= joinBus();
  const state = pack('sgx(sgu', 'count', 'x', count, 'count-visible', 'b', Number(count > 0));
  const update = makeMessage(
    SIGNAL,
    [
      [1, 'o', '/'],
      [2, 's', 'com.canonical.Unity.LauncherEntry'],
      [3, 's', 'Update'],
      [8, 'g', 'sa{sv}'],
    ],
    pack('sa', APPLICATION, state),
  );
  bus?.write(update);

  return !!bus;
}

function joinBus(): Socket | undefined {
  const address = env['DBUS_SESSION_BUS_ADDRESS'] ?? `unix:path=${env['XDG_RUNTIME_DIR']}/bus`;
  const path = /unix:path=([^,;]+)/.exec(address)?.[1];
  if (!path) {
    return undefined;
  }
  const socket = connect(path)
    .on('error', () => undefined)
    .on('close', () => (bus = undefined))
    .resume()
    .unref();
  socket.write(`\0AUTH EXTERNAL ${Buffer.from(String(process.getuid?.())).toString('hex')}\r\nBEGIN\r\n`);
  const hello = makeMessage(CALL, [
    [1, 'o', '/'],
    [2, 's', 'org.freedesktop.DBus'],
    [3, 's', 'Hello'],
    [6, 's', 'org.freedesktop.DBus'],
  ]);
  socket.write(hello);

  return socket;
}

/** @param fields The number, the type and the value of each. */
function makeMessage(kind: number, fields: [number, string, string][], body: Buffer = Buffer.alloc(0)): Buffer {
  const layout = fields.map(([, type]) => `(yg${type}`).join('');
  const packed = pack(layout, ...fields.flat());

  return Buffer.concat([pack('yyyyuua(', LITTLE_ENDIAN, kind, 0, VERSION, body.length, kind, packed), body]);
}

/**
 * Lays values out as the bus wants them. The letters are those of its own types: "y", "u" and "x" for numbers of one, four
 * and eight bytes, "g" for the type of what follows, "s" and "o" for texts; "a" takes a packed list, and "(" begins at a
 * multiple of eight bytes.
 */
function pack(layout: string, ...values: (string | number | Buffer)[]): Buffer {
  let data = Buffer.alloc(0);
  const add = (size: number, ...parts: Uint8Array[]): void => {
    data = Buffer.concat([data, Buffer.alloc(-data.length & (size - 1)), ...parts]);
  };

  for (const kind of layout) {
    const value = kind === '(' ? '' : values.shift()!;
    const bytes = typeof value === 'number' ? Buffer.from(new Int32Array([value, 0]).buffer) : Buffer.from(value);
    if (kind === '(') {
      add(8);
    } else if (kind === 'y') {
      add(1, bytes.subarray(0, 1));
    } else if (kind === 'u') {
      add(4, bytes.subarray(0, 4));
    } else if (kind === 'x') {
      add(8, bytes);
    } else if (kind === 'g') {
      add(1, Buffer.from([bytes.length]), bytes, Buffer.alloc(1));
    } else {
      add(4, Buffer.from(new Int32Array([bytes.length]).buffer));
      add(kind === 'a' ? 8 : 1, bytes, Buffer.alloc(kind === 'a' ? 0 : 1));
    }
  }

  return data;
}
