// Writes public/icc/coated-press.icc, the profile that turns colours of the screen into the inks of a coated paper press.
//
// The source is the measured FOGRA39 characterisation that Debian packs: apt-get install icc-profiles-free argyll, then run:
// node scripts/data/makePressProfile.mjs [folder of FOGRA39L.ti3]
// The profile holds the time at which it was made, so each run gives another file: write the digest that is printed into
// packages/editing/src/pages/standards/colour-profiles/outputIntents.ts.
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ROOT } from "../setup.mjs";

const SOURCE = process.argv[2] ?? "/usr/share/color/icc";
const TARGET = join(ROOT, "public/icc/coated-press.icc");

const folder = mkdtempSync(join(tmpdir(), "press-"));
try {
  copyFileSync(join(SOURCE, "FOGRA39L.ti3"), join(folder, "press.ti3"));
  // At most 300 % of ink in all, 95 % of black, and black made from the colours by a ramp.
  const options = ["-nc", "-qm", "-bm", "-kr", "-l300", "-L95"];
  const texts = ["-D", "Quorvel coated press (FOGRA39)", "-C", "No copyright, use freely"];
  execFileSync("colprof", [...options, ...texts, "-O", "press.icc", "press"], { cwd: folder, stdio: "inherit" });
  mkdirSync(join(ROOT, "public/icc"), { recursive: true });
  copyFileSync(join(folder, "press.icc"), TARGET);
} finally {
  rmSync(folder, { recursive: true });
}
console.log(createHash("sha256").update(readFileSync(TARGET)).digest("hex"));
