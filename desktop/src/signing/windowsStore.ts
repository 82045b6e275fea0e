import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { tmpdir } from "node:os";
import type { StoreCertificate } from "@quorvel/core/bridge/signing";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { StoreSignature } from "../../signer/signInMain";
import { encodeCommand, powerShellPath } from "../platform/system/powerShell";

/** Runs a script and gives what it printed; fails with a sentence for the person. */
export type RunPowerShell = (script: string) => Promise<string>;

/** For signing, the time in which a person types the PIN of a smart card as well. */
const TIME_LIMIT_MS = 120_000;
const MAX_OUTPUT_BYTES = 64 * 2 ** 20;

// One statement stands on each line: PowerShell repeats the line that failed in its error text, where the errors that a
// script names are looked for.
const OPEN_STORE = `$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$store = New-Object System.Security.Cryptography.X509Certificates.X509Store('My', 'CurrentUser')
$store.Open('ReadOnly')`;

const LIST_SCRIPT = `${OPEN_STORE}
try { [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding($false) } catch { }
$start = New-Object DateTime(1970, 1, 1, 0, 0, 0, [DateTimeKind]::Utc)
$found = @()
foreach ($certificate in $store.Certificates) {
  if (-not $certificate.HasPrivateKey) { continue }
  if ($certificate.NotAfter -le [DateTime]::Now) { continue }
  $found += @{
    t = $certificate.Thumbprint
    d = [Convert]::ToBase64String($certificate.RawData)
    n = $certificate.GetNameInfo('SimpleName', $false)
    i = $certificate.GetNameInfo('SimpleName', $true)
    a = [long]($certificate.NotAfter.ToUniversalTime() - $start).TotalMilliseconds
  }
}
$store.Close()
ConvertTo-Json -Compress -InputObject @($found)`;

/** Signs the digest $digest with the key of $certificate. */
const SIGN_BODY = `$hash = [System.Security.Cryptography.HashAlgorithmName]::SHA256
$rsa = [System.Security.Cryptography.X509Certificates.RSACertificateExtensions]::GetRSAPrivateKey($certificate)
if ($rsa) {
  $signature = $rsa.SignHash($digest, $hash, [System.Security.Cryptography.RSASignaturePadding]::Pkcs1)
  Write-Output ('rsa:' + [Convert]::ToBase64String($signature))
  exit 0
}
$ecdsa = [System.Security.Cryptography.X509Certificates.ECDsaCertificateExtensions]::GetECDsaPrivateKey($certificate)
if (-not $ecdsa) {
  throw 'NO_KEY'
}
$signature = $ecdsa.SignHash($digest)
Write-Output ('ec:' + [Convert]::ToBase64String($signature))`;

/**
 * The script that signs. It gets the digest alone, since a command line has no room for long data; the signature is the
 * same.
 */
function signScript(thumbprint: string, data: Uint8Array): string {
  if (!/^[0-9A-F]{40}$/.test(thumbprint)) throw new Error("Not a certificate thumbprint");
  const digest = createHash("sha256").update(data).digest("base64");
  return `${OPEN_STORE}
$certificate = $store.Certificates | Where-Object { $_.Thumbprint -eq '${thumbprint}' } | Select-Object -First 1
$store.Close()
if (-not $certificate) {
  throw 'NOT_FOUND'
}
$digest = [Convert]::FromBase64String('${digest}')
${SIGN_BODY}`;
}

export function runPowerShell(
  script: string,
  program = powerShellPath(),
  timeout: number = TIME_LIMIT_MS,
): Promise<string> {
  const args = [
    "-NoProfile",
    "-NonInteractive",
    "-ExecutionPolicy",
    "Bypass",
    "-EncodedCommand",
    encodeCommand(script),
  ];
  const options = { cwd: tmpdir(), timeout, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
  return new Promise((resolve, reject) => {
    const child = execFile(program, args, options, (error, output, errors) => {
      if (error) reject(new Error(storeError(errors)));
      else resolve(output);
    });
    child.stdin?.on("error", () => {}); // the program may have ended already
    child.stdin?.end();
  });
}

const ERRORS: readonly (readonly [RegExp, string])[] = [
  [/NOT_FOUND/, "That certificate is no longer in the Windows certificate store"],
  [/NO_KEY/, "Windows has no usable private key for that certificate"],
  [/cancel/i, "Signing was cancelled"],
  [/\bpin\b|smart card/i, "The smart card or token refused: check the PIN and that it is plugged in"],
];

/** What a script printed about its failure as a sentence. It never holds a path or a part of the script. */
export function storeError(errors: string): string {
  const known = ERRORS.find(([pattern]) => pattern.test(errors));
  return known?.[1] ?? "The Windows certificate store could not sign with that certificate";
}

/** The certificates of the user's own store that have a private key. */
export async function listStoreCertificates(
  platform: NodeJS.Platform,
  run: RunPowerShell = runPowerShell,
): Promise<StoreCertificate[]> {
  return platform === "win32" ? parseList(await run(LIST_SCRIPT)) : [];
}

export function parseList(text: string): StoreCertificate[] {
  const parsed: unknown = JSON.parse(text.trim() || "[]");
  return [parsed].flat().flatMap((item) => {
    if (!isPlainObject(item)) return [];
    const { t, d, n, i, a } = item;
    const thumbprint = String(t).toUpperCase();
    if (!/^[0-9A-F]{40}$/.test(thumbprint) || typeof d !== "string") return [];
    const der = new Uint8Array(Buffer.from(d, "base64"));
    return [{ thumbprint, der, name: String(n ?? ""), issuer: String(i ?? ""), notAfter: Number(a) || 0 }];
  });
}

/** Signs with SHA-256. Windows may ask the person for a PIN. */
export async function signWithStore(
  thumbprint: string,
  data: Uint8Array,
  platform: NodeJS.Platform,
  run: RunPowerShell = runPowerShell,
): Promise<StoreSignature> {
  if (platform !== "win32") throw new Error("The certificate store is only on Windows");
  return parseSignature(await run(signScript(thumbprint, data)));
}

export function parseSignature(text: string): StoreSignature {
  const [, kind, signature] = /^(rsa|ec):([A-Za-z0-9+/=]+)$/.exec(text.trim()) ?? [];
  if (!kind || !signature) throw new Error("The certificate store did not sign");
  return { kind: kind as StoreSignature["kind"], signature: new Uint8Array(Buffer.from(signature, "base64")) };
}
