// Writes the table of mirrored characters from Unicode's BidiMirroring.txt (Debian package unicode-data):
// node scripts/makeMirrorPairs.mjs [BidiMirroring.txt]
import { readFileSync, writeFileSync } from "node:fs";

const source = process.argv[2] ?? "/usr/share/unicode/BidiMirroring.txt";
const target = new URL("../packages/core/src/bidi/text-order/mirrorPairs.generated.ts", import.meta.url);

const text = readFileSync(source, "utf8");
const version = /^# (BidiMirroring-[\d.]+)\.txt/.exec(text)[1];
const pairs = [...text.matchAll(/^([0-9A-F]+); ([0-9A-F]+)/gm)].map(([, ...codePoints]) =>
  codePoints.map((digits) => Number.parseInt(digits, 16).toString(16)).join(":"),
);

writeFileSync(
  target,
  `// Made by scripts/makeMirrorPairs.mjs from Unicode's ${version}.txt.
/** Each character and its mirror image, as hexadecimal code points. */
export const MIRROR_PAIRS =
  "${pairs.join(",")}";
`,
);
