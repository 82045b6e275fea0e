import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** What another program finds wrong with a file, for tests; nothing where that program isn't installed. */
export function faultsOf(bytes: Uint8Array, password = ""): string {
  const folder = mkdtempSync(join(tmpdir(), "quorvel-faults-"));
  const file = join(folder, "checked.pdf");
  writeFileSync(file, bytes);
  const { error, stderr } = spawnSync("qpdf", ["--check", `--password=${password}`, file]);
  rmSync(folder, { recursive: true });
  return error ? "" : stderr.toString();
}
