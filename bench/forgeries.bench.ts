import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { TrustStore } from "@quorvel/forms/digital/certificates/trustStore";
import { signPdf } from "@quorvel/forms/digital/signing/core/signPdf";
import { authorityFile, certificateOf } from "@quorvel/forms/digital/test-files/authority";
import { checkAsDrawn } from "@quorvel/forms/digital/test-files/checkAsDrawn";
import {
  contract,
  contractWithTwoBeginnings,
  type Objects,
  stream,
} from "@quorvel/forms/digital/test-files/signedFiles";
import { signatureFindings } from "@quorvel/forms/digital/verification/seals-and-findings/signatureFindings";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { encryptedUpdate } from "@quorvel/pdf/security/document-security/encryptedUpdate";
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { drawnSheets } from "./forging/drawnSheets";
import { forgeriesOf, mixedForgeries } from "./forging/forgeries";
import { targetOf } from "./forging/target";
import type { Result } from "./timing";

const MOST_BYTES = 500_000;
/** For each file. */
const MIXTURES = 100;
/** More than a form has when it is signed. */
const LATER_LENGTH = 60_000;

const trust = new TrustStore();
for (const name of ["root", "office"] as const) trust.add(certificateOf(name));
const signer = {
  certificate: certificateOf("rsa"),
  chain: [certificateOf("office")],
  privateKey: authorityFile("rsa.key"),
};

/** What the person is told of the signatures of a file: the badges, and what is wrong. */
async function told(bytes: Uint8Array, lock?: DocumentSecurity): Promise<{ isGreen: boolean; reasons: string }> {
  const { signatures } = await checkAsDrawn(bytes, { trust, lock });
  const doubts = signatures.flatMap((check) => signatureFindings(check, String)).filter(({ tone }) => tone !== "ok");
  return {
    isGreen: signatures.some(({ badge }) => badge === "valid"),
    reasons: doubts.map(({ text }) => text).join("; "),
  };
}

async function signed({ bytes, protection }: FileToSign): Promise<Uint8Array> {
  if (!protection) return (await signPdf(bytes, signer)).bytes;
  const { plain, lock } = protection;
  const lockUpdate = async (update: Uint8Array) => encryptedUpdate(bytes, plain, update, lock);
  return (await signPdf(plain, { ...signer, lockUpdate, lockedBefore: bytes })).bytes;
}

/**
 * Signs files, lays all that a forger might try behind them, and counts those that still count as intact though another sheet
 * is drawn. `npm run bench forgeries "FOLDER 10"` takes ten files of a folder, too. Forgeries that pass are kept.
 */
export async function run(argument = ""): Promise<Result> {
  const [folder, count = "10"] = argument.split(" ");
  const files = new Map([...ownFiles(), ...(folder ? signableFiles(folder, Number(count)) : [])]);
  const kept = join(tmpdir(), "quorvel-forgeries");
  mkdirSync(kept, { recursive: true });
  const passed: string[] = [];
  let differing = 0;
  for (const [name, file] of files) {
    const lock = file.protection?.lock;
    const bytes = await signed(file).catch(() => null);
    const target = bytes && targetOf(bytes);
    const original = target && (await drawnSheets(target.bytes));
    if (!original || !(await told(target.bytes, lock)).isGreen) {
      console.error(`${name}: left out, since it can't be signed or drawn`);
      continue;
    }
    const outcomes = { tried: 0, differing: 0, passed: 0, "refused though alike": 0 };
    for (const { kind, text } of [...forgeriesOf(target), ...mixedForgeries(target, MIXTURES)]) {
      const forged = new Uint8Array(Buffer.concat([target.bytes, Buffer.from(text, "latin1")]));
      const isAlike = (await drawnSheets(forged)) === original;
      const { isGreen, reasons } = await told(forged, lock);
      outcomes.tried++;
      if (isAlike && !isGreen) outcomes["refused though alike"]++;
      if (isAlike) continue;
      outcomes.differing++;
      if (!isGreen && reasons) continue;
      outcomes.passed++;
      passed.push(`${name}: ${kind}`);
      writeFileSync(join(kept, `${passed.length} ${name}`), forged);
    }
    differing += outcomes.differing;
    console.error(`${name}: ${JSON.stringify(outcomes)}`);
  }
  for (const line of passed) console.error(`PASSED ${line}`);
  return { name: "Forged sheets that pass", ours: passed.length, reference: differing, unit: "files" };
}

interface FileToSign {
  readonly bytes: Uint8Array;
  /** Of a protected file. */
  readonly protection?: { readonly plain: Uint8Array; readonly lock: DocumentSecurity };
}

/** Forms that somebody prepared before they are signed. */
function ownFiles(): Map<string, FileToSign> {
  const field = "<< /Type /Annot /Subtype /Widget /FT /Sig /T (owner) /P 3 0 R /Rect [10 10 60 40] >>";
  const unsigned = { 7: field, 8: "null" };
  const form = (changes: Objects = {}) => contract({ ...unsigned, ...changes }).bytes();
  const stored = protectWithPasswords(form(), { permissionsPassword: "secret" });
  const opened = decryptWithPassword(stored);
  if (opened.status !== "unlocked") throw new Error("The protected form can't be opened");
  return new Map<string, FileToSign>([
    ["form.pdf", { bytes: form() }],
    ["drops-a-line.pdf", { bytes: form({ 4: stream("", " 1 0 0 rg\n0 0 9 9 re f") }) }],
    ["grows.pdf", { bytes: formThatGrows(unsigned) }],
    ["protected.pdf", { bytes: stored, protection: { plain: opened.bytes, lock: opened.lock } }],
  ]);
}

/** Has other pages once it is longer. */
function formThatGrows(unsigned: Objects): Uint8Array {
  const others = {
    11: "<< /Type /Catalog /Pages 12 0 R >>",
    12: "<< /Type /Pages /Kids [13 0 R] /Count 1 >>",
    13: "<< /Type /Page /Parent 12 0 R /MediaBox [0 0 99 99] /Contents 14 0 R >>",
    14: stream("", "0 0 99 99 re f"),
  };
  const beginning = { length: LATER_LENGTH, root: 11, named: "/N 1 /O 13" };
  return contractWithTwoBeginnings({ ...unsigned, ...others }, beginning).bytes();
}

function signableFiles(folder: string, count: number): Map<string, FileToSign> {
  const names = readdirSync(folder).filter((name) => name.endsWith(".pdf"));
  const found = names.flatMap((name): [string, FileToSign][] => {
    const bytes = readFileSync(join(folder, name));
    return bytes.length <= MOST_BYTES ? [[name, { bytes: new Uint8Array(bytes) }]] : [];
  });
  const step = Math.max(1, Math.floor(found.length / count));
  return new Map(found.filter((_, index) => index % step === 0).slice(0, count));
}
