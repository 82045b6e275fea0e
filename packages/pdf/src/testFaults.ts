import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** What another program finds wrong with a file, for tests; nothing where that program isn't installed. */
export function faultsOf(bytes: Uint8Array, password = ""): string {
  return askedOfQpdf(bytes, "--check", `--password=${password}`).stderr;
}

/** What another program says of a file, for tests; nothing where it isn't installed. */
export function askedOfQpdf(
  bytes: Uint8Array,
  ...options: string[]
): { readonly stdout: string; readonly stderr: string } {
  const folder = mkdtempSync(join(tmpdir(), "quorvel-faults-"));
  const file = join(folder, "checked.pdf");
  writeFileSync(file, bytes);
  const { error, stdout, stderr } = spawnSync("qpdf", [...options, file], { maxBuffer: 1e8 });
  rmSync(folder, { recursive: true });
  return error ? { stdout: "", stderr: "" } : { stdout: stdout.toString(), stderr: stderr.toString() };
}
