/*
 * Has Python's `zipfile` read an archive made by `storedZip`, so both sides can't share one
 * mistake. It needs `python3` on the path.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { storedZip } from "./storedZip";

test("another program finds the files whole, in their order and under their names", () => {
  const folder = mkdtempSync(join(tmpdir(), "zip-"));
  try {
    const files = [
      { name: "Räume (2).pdf", bytes: new TextEncoder().encode("rooms") },
      { name: "1", bytes: new Uint8Array() },
    ];
    const path = join(folder, "a.zip");
    // 1979 is before the format's first year, so the date comes back as 1 January 1980.
    writeFileSync(path, Buffer.concat(storedZip(files, new Date(1979, 0, 1))));
    // `testzip` gives None when the check sums match.
    const script =
      "import sys, zipfile; z = zipfile.ZipFile(sys.argv[1]); print(z.testzip(), [(i.filename, i.date_time[:3], z.read(i)) for i in z.infolist()])";
    // The encoding is set so that "ä" survives whatever the locale.
    const told = execFileSync("python3", ["-c", script, path], {
      encoding: "utf8",
      env: { ...process.env, PYTHONIOENCODING: "utf8" },
    });
    expect(told.trim()).toBe("None [('Räume (2).pdf', (1980, 1, 1), b'rooms'), ('1', (1980, 1, 1), b'')]");
  } finally {
    rmSync(folder, { recursive: true });
  }
});
