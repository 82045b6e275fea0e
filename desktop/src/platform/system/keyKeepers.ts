// The places where operating systems keep a key for the user. Keys go to their tools over the input, and never stand on
// a command line, which every program of the computer can read.
import { mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { atomicWrite } from "../../files/access/atomicWrite";
import { findProgram, type RunTool, runTool } from "./helperPrograms";
import { hiddenScript, powerShellPath, READ_GIVEN } from "./powerShell";
import type { KeyKeeper } from "./sealedSecrets";

const ATTRIBUTES = ["application", "quorvel-pdf", "purpose", "sealed-secrets"];

/** The keyring of Linux desktops (their Secret Service). */
export function desktopKeyring(run: RunTool, tool: string): KeyKeeper {
  return {
    async find() {
      const found = await run(tool, ["lookup", ...ATTRIBUTES]);
      if (found.code === 0 && found.output) return Buffer.from(found.output.trim(), "base64");
      const listed = await run(tool, ["search", "--all", ...ATTRIBUTES]);
      if (listed.output) throw new Error("The keyring is locked.");
      return null;
    },
    async keep(key) {
      const stored = await run(tool, ["store", "--label=Quorvel PDF", ...ATTRIBUTES], key.toString("base64"));
      if (stored.code !== 0) throw new Error("The keyring could not be used.");
    },
  };
}

const SECURITY = "/usr/bin/security";
const MAC_ITEM = ["-s", "com.quorvel.pdf", "-a", "sealed-secrets"];
/** What the tool ends with when the keychain has no such item. */
const NOT_IN_KEYCHAIN = 44;

/** The user's keychain on macOS. */
export function macKeychain(run: RunTool): KeyKeeper {
  return {
    async find() {
      const { code, output } = await run(SECURITY, ["find-generic-password", ...MAC_ITEM, "-w"]);
      if (code === 0 && output.trim()) return Buffer.from(output.trim(), "base64");
      if (code === NOT_IN_KEYCHAIN) return null;
      throw new Error("The keychain is locked.");
    },
    async keep(key) {
      const item = [...MAC_ITEM, "-l", '"Quorvel PDF"', "-w", `"${key.toString("base64")}"`];
      // The tool reads whole commands from its input. It doesn't tell whether they went well.
      await run(SECURITY, ["-i"], `add-generic-password ${item.join(" ")}\n`);
    },
  };
}

/** Takes a verb and bytes in Base64 over the input, and prints the bytes that Windows made of them. */
const PROTECT_SCRIPT = `$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
Add-Type -AssemblyName System.Security
${READ_GIVEN}
$verb, $text = $given.Trim() -split ' '
$bytes = [Convert]::FromBase64String($text)
$scope = [Security.Cryptography.DataProtectionScope]::CurrentUser
if ($verb -eq 'protect') {
  $made = [Security.Cryptography.ProtectedData]::Protect($bytes, $null, $scope)
} else {
  $made = [Security.Cryptography.ProtectedData]::Unprotect($bytes, $null, $scope)
}
[Console]::Out.Write([Convert]::ToBase64String($made))`;

/** A file that Windows protects: only this user of this computer can read the key in it. */
export function windowsProtection(run: RunTool, file: () => string): KeyKeeper {
  async function convert(verb: "protect" | "unprotect", bytes: Buffer): Promise<Buffer> {
    const { code, output } = await run(
      powerShellPath(),
      hiddenScript(PROTECT_SCRIPT),
      `${verb} ${bytes.toString("base64")}`,
    );
    if (code !== 0 || !output.trim()) throw new Error("Windows could not protect the key.");
    return Buffer.from(output.trim(), "base64");
  }
  return {
    async find() {
      const kept = await readFile(file()).catch((error: NodeJS.ErrnoException) => {
        if (error.code === "ENOENT") return null;
        throw error;
      });
      return kept && convert("unprotect", kept);
    },
    async keep(key) {
      const kept = await convert("protect", key);
      await mkdir(dirname(file()), { recursive: true });
      await atomicWrite(file(), kept);
    },
  };
}

/** What keeps keys on this computer; null when nothing does. */
export function findKeyKeeper(userData: () => string): KeyKeeper | null {
  if (process.platform === "win32") return windowsProtection(runTool, () => join(userData(), "sealing-key"));
  if (process.platform === "darwin") return macKeychain(runTool);
  const secretTool = findProgram("secret-tool");
  return secretTool ? desktopKeyring(runTool, secretTool) : null;
}
