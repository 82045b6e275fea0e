/*
 * Takes each PDF of a folder through a chain of signing, marking up and filling in, where each
 * step works on the bytes that the one before it returned. After each step that succeeds, our own
 * check and `pdfsig` both judge the file. Both verdicts are brought into the same form, one word
 * for each signature, so that they can be compared as text. The first disagreement or broken
 * signature ends the chain for that file and keeps a copy of it.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { TrustStore } from "@quorvel/forms/digital/certificates/trustStore";
import { signPdf } from "@quorvel/forms/digital/signing/core/signPdf";
import { authorityFile, certificateOf } from "@quorvel/forms/digital/test-files/authority";
import { checkAsDrawn } from "@quorvel/forms/digital/test-files/checkAsDrawn";
import { fileFields } from "@quorvel/forms/fields/writing/fileFields";
import { fillFields } from "@quorvel/forms/fields/writing/fillFields";
import { loadPdfAsIs, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { encryptedUpdate } from "@quorvel/pdf/security/document-security/encryptedUpdate";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { drawSquare, opening, readDrawing, save } from "./damaged/savingTrial";
import type { Result } from "./timing";

const MOST_BYTES = 20_000_000;
const KEPT = join(tmpdir(), "quorvel-signed");

/** Signs a file as the application does, which opens it first. */
const signAs = (name: "rsa" | "p256") => async (file: Uint8Array) => {
  const person = {
    certificate: certificateOf(name),
    chain: [certificateOf("office")],
    privateKey: authorityFile(`${name}.key`),
  };
  // A file with a lock needs two forms here: the opened bytes are what is signed, and `lockUpdate`
  // turns the signed result into an update of the file as it was given.
  const { bytes, lock } = await openedFile(file);
  if (!lock) return (await signPdf(bytes, person)).bytes;
  const lockUpdate = async (signed: Uint8Array) => encryptedUpdate(file, bytes, signed, lock);
  return (await signPdf(bytes, { ...person, lockUpdate, lockedBefore: file })).bytes;
};

/** What is done to each file, one after the other. */
const STEPS: readonly (readonly [name: string, work: (file: Uint8Array, index: number) => Promise<Uint8Array>])[] = [
  ["signed", signAs("rsa")],
  ["signed, marked up", markUp],
  ["signed, filled in", fillIn],
  ["signed twice", signAs("p256")],
  ["signed twice, marked up", markUp],
];

async function openedFile(file: Uint8Array) {
  const opened = await opening(file, "plan.pdf");
  if (!opened) throw new Error("it can't be opened");
  return opened;
}

/**
 * The index is that of the step, so the two rounds of marking up draw "markup 1" and "markup 4",
 * which differ in name and in the last argument.
 */
async function markUp(file: Uint8Array, index: number): Promise<Uint8Array> {
  const read = await readDrawing(await openedFile(file), "plan.pdf", 1);
  drawSquare(read.drawing, `markup ${index}`, 0, index);
  return save(read);
}

/** Types into the text fields that the file has. */
async function fillIn(file: Uint8Array): Promise<Uint8Array> {
  const opened = await openedFile(file);
  const fields = [...fileFields(await loadPdfAsIs(opened.bytes)).entries()];
  // Only the first field under a name is looked at. The names are compared by identity, which
  // relies on `PDFName.of` giving the same object for the same name.
  const isText = ([, [field]]: (typeof fields)[number]) => field?.dict.lookup(PDFName.of("FT")) === PDFName.of("Tx");
  const values = new Map(fields.filter(isText).map(([name]) => [name, { value: "7", display: "7" }]));
  // Without text fields the step changes nothing, and the same bytes are judged once more.
  if (values.size === 0) return file;
  const read = await readDrawing(opened, "plan.pdf", 1);
  // The filled bytes must be in place before `save`, as the drawing was read from the bytes
  // without the values.
  read.drawing.bytes = (await fillFields(opened.bytes, values)).bytes;
  return save(read);
}

/** Whether the signed bytes are as they were, by signature. */
async function ourVerdicts(file: Uint8Array): Promise<string> {
  const { bytes, lock } = await openedFile(file);
  // A locked file is checked in its locked form together with its lock, any other in its opened
  // form. The trust store is empty, which doesn't matter here: only `document` and `digest` are
  // looked at, not who signed.
  const { signatures } = await checkAsDrawn(lock ? file : bytes, { trust: new TrustStore(), lock: lock ?? undefined });
  const isIntact = signatures.map(({ document, digest }) => document === "ok" && /valid|weak/.test(digest));
  return isIntact.map((yes) => (yes ? "intact" : "broken")).join(", ");
}

function otherVerdicts(file: Uint8Array): string {
  const path = join(KEPT, `now ${process.pid}.pdf`); // another run may be under way
  writeFileSync(path, file);
  // `-nocert` leaves the certificates out, so that a test authority unknown to the system is no
  // reason for a complaint. `spawnSync` doesn't throw if the program can't be started: the verdict
  // is then empty and differs from ours as soon as we find a signature.
  const { stdout } = spawnSync("pdfsig", ["-nocert", path], { maxBuffer: 2 ** 26 });
  const found = String(stdout).match(/(?<=Signature Validation: ).*/g) ?? [];
  return found.map((text) => (text === "Signature is Valid." ? "intact" : "broken")).join(", ");
}

/**
 * Signs the files of a folder, marks them up and signs them again, and counts those of which `pdfsig` or we say at any step
 * that a signature is broken. `npm run bench signedFiles "FOLDER protected"` protects them first. Those files are kept.
 */
export async function run(argument = "samples"): Promise<Result> {
  const [folder, kind] = argument.split(" ") as [string, string?];
  mkdirSync(KEPT, { recursive: true });
  const names = readdirSync(folder).filter((name) => name.endsWith(".pdf"));
  let tried = 0;
  let faulty = 0;
  for (const name of names) {
    const given = new Uint8Array(readFileSync(join(folder, name)));
    // Files that are too large or can't be opened are passed over before `tried` counts them, so
    // they are missing from the reference, too.
    const opened = given.length <= MOST_BYTES ? await opening(given, name).catch(() => null) : null;
    if (!opened) continue;
    tried++;
    // A file that came with a lock goes on as it was given, so that the steps meet it locked. It
    // isn't protected a second time.
    let file = opened.lock ? given : opened.bytes;
    if (kind === "protected" && !opened.lock) file = protectWithPasswords(file, { permissionsPassword: "owner" });
    for (const [index, [step, work]] of STEPS.entries()) {
      try {
        file = await work(file, index);
      } catch (error) {
        console.error(`${name}: not ${step}: ${(error as Error).message}`);
        // The later steps build on this one, so the file is given up. It stays in `tried` but
        // isn't counted as faulty.
        break;
      }
      const [ours, others] = [await ourVerdicts(file), otherVerdicts(file)];
      // The number of signatures must agree as well: after the second signing, "intact" against
      // "intact, intact" is a fault though nothing is called broken.
      if (ours === others && !ours.includes("broken")) continue;
      console.error(`${name}, ${step}: we say "${ours}", and pdfsig "${others}"`);
      writeFileSync(join(KEPT, `${step} ${name}`), file);
      faulty++;
      break;
    }
  }
  return { name: "Signed files that seem broken", ours: faulty, reference: tried, unit: "files" };
}
