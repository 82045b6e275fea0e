/*
 * Tests how the Windows certificate store is listed and signed with, without needing a real one.
 * Where a call gets as far as running a script, a fake runner returns the text that PowerShell
 * would print, so the parsing and the script itself can be checked. Only the last test goes
 * through the real runner, with a program path that can't be started.
 */
import { expect, test } from "vitest";
import { encodeCommand, powerShellPath } from "../platform/system/powerShell";
import {
  listStoreCertificates,
  parseList,
  parseSignature,
  runPowerShell,
  signWithStore,
  storeError,
} from "./windowsStore";

const thumbprint = "AB".repeat(20);

test("the store's list is read, whatever form it has", async () => {
  const item = { t: "ab".repeat(20), d: "AQI=", n: "Ada", a: 5 };
  const read = { thumbprint, der: Uint8Array.of(1, 2), name: "Ada", issuer: "", notAfter: 5 };
  expect(parseList("")).toEqual([]);
  expect(parseList(JSON.stringify(item))).toEqual([read]);
  // Each of these fails a different check and is dropped without spoiling the rest: a thumbprint
  // of two digits instead of forty, an entry whose `d` is lost because JSON leaves out undefined,
  // and a number in place of an object.
  const others = [{ ...item, t: "ab" }, { ...item, d: undefined }, 7];
  expect(await listStoreCertificates("win32", async () => JSON.stringify([...others, item]))).toEqual([read]);
  expect(await listStoreCertificates("linux")).toEqual([]);
});

test("a signature takes a short command, however much is signed", async () => {
  const scripts: string[] = [];
  const run = async (script: string) => {
    scripts.push(script);
    return "ec:AAAA\r\n";
  };
  const signed = await signWithStore(thumbprint, new Uint8Array(100_000), "win32", run);
  expect(signed).toEqual({ kind: "ec", signature: new Uint8Array(3) });
  expect(scripts[0]).toContain(`-eq '${thumbprint}'`);
  expect(encodeCommand(scripts[0]!).length).toBeLessThan(8000);
  await expect(signWithStore(`${thumbprint}'; exit`, Uint8Array.of(1), "win32", run)).rejects.toThrow(
    "Not a certificate thumbprint",
  );
  await expect(signWithStore(thumbprint, Uint8Array.of(1), "darwin", run)).rejects.toThrow("only on Windows");
  expect(() => parseSignature("rsa:")).toThrow("The certificate store did not sign");
  expect(scripts.length).toBe(1);
});

// The first pattern that matches wins, so the first row is told as a missing certificate although
// it also holds "cancel". "stopping" has "pin" inside it, but the pattern wants a whole word, so
// it falls through to the general sentence.
test.each([
  ["NOT_FOUND … cancel", "That certificate is no longer in the Windows certificate store"],
  ["throw 'NO_KEY'", "Windows has no usable private key for that certificate"],
  ["The operation was CANCELLED by the user", "Signing was cancelled"],
  ["wrong pin", "The smart card or token refused: check the PIN and that it is plugged in"],
  ["stopping", "The Windows certificate store could not sign with that certificate"],
])("%s is told as a sentence", (errors, sentence) => {
  expect(storeError(errors)).toBe(sentence);
});

test("the program is the system's own, and doesn't run for ever", async () => {
  expect(powerShellPath({ SystemRoot: "D:\\Win" })).toBe("D:\\Win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe");
  await expect(runPowerShell("", "/nowhere/powershell")).rejects.toThrow("could not sign with that certificate");
});
