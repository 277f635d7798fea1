/*
 * Writes a ZIP archive in memory, in one pass over the files. Each adds its header, name and data
 * to one list, and to another a directory entry that points back to them by `offset`. The
 * directory and the closing record follow at the end, as they need the sums of that pass.
 */
import { crc32 } from 'node:zlib';

const FIRST_OF_JANUARY_2020 = (40 << 9) | (1 << 5) | 1;

/** An archive of these files, by their paths. */
export function zip(files: Record<string, string | Buffer>): Buffer {
  const parts: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;

  for (const [path, content] of Object.entries(files)) {
    const name = Buffer.from(path);
    const data = typeof content === 'string' ? Buffer.from(content) : content;
    // Names are UTF-8, and nothing is compressed.
    const about = Buffer.alloc(26);
    about.writeUInt16LE(20, 0);
    about.writeUInt16LE(0x800, 2);
    about.writeUInt16LE(FIRST_OF_JANUARY_2020, 8);
    about.writeUInt32LE(crc32(data), 10);
    about.writeUInt32LE(data.length, 14);
    about.writeUInt32LE(data.length, 18);
    about.writeUInt16LE(name.length, 22);

    const entry = Buffer.alloc(46);
    entry.writeUInt32LE(0x02014b50, 0);
    entry.writeUInt16LE(20, 4);
    // Both headers share these 26 bytes, so they can't disagree.
    about.copy(entry, 6);
    entry.writeUInt32LE(offset, 42);
    directory.push(entry, name);
    parts.push(Buffer.from('PK\x03\x04'), about, name, data);
    // The 30 are 4 bytes of signature and 26 of `about`: after an empty file named `a`, the next
    // begins at 31.
    offset += 30 + name.length + data.length;
  }

  const end = Buffer.alloc(22);
  const count = directory.length / 2;
  end.writeUInt32LE(0x06054b50, 0);
  end.writeUInt16LE(count, 8);
  end.writeUInt16LE(count, 10);
  end.writeUInt32LE(Buffer.concat(directory).length, 12);
  end.writeUInt32LE(offset, 16);

  return Buffer.concat([...parts, ...directory, end]);
}
