/*
 * Checks encrypted copies and updates by round trips: a small plain file is encrypted under a
 * lock, opened again, and its content compared with what went in. Locks are built straight from
 * the parameters of protected samples, so no finished encrypted file is needed. Helpers splice
 * further revisions, tables and cross-reference streams into files as Latin-1 text, where a
 * character's index is also its byte offset. The last groups test the lock's object numbers and
 * permissions and the writing of single values without any file.
 */
import { deflateSync } from "node:zlib";
import { describe, expect, test } from "vitest";
import { PdfObjects } from "../../objects/reader/pdfObjects";
import { Lexer } from "../../objects/syntax/lexer";
import { Parser } from "../../objects/syntax/parser";
import type { PdfDict, PdfValue } from "../../objects/syntax/pdfValue";
import { StandardDecryptor } from "../standard-handler/standardDecryptor";
import { PROTECTED_SAMPLES, type ProtectedSample } from "../standard-handler/testSamples";
import { contentOf, plainFile, SITE_PLAN } from "../testFiles";
import { DocumentSecurity, type Permission } from "./documentSecurity";
import { encryptCopy } from "./encryptCopy";
import { encryptedUpdate } from "./encryptedUpdate";
import { pdfValueText } from "./pdfValueText";
import { decryptWithHandler, decryptWithKey, decryptWithPassword } from "./unlocking";

/**
 * One character a byte, so that lengths and indexes in the text serve as file offsets and the text
 * turns back into the same bytes.
 */
const latin1 = (bytes: Uint8Array) => Buffer.from(bytes).toString("latin1");
const parse = (text: string) => new Parser(new Lexer(Buffer.from(text, "latin1"), 0)).value()!;

const CRYPT_FILTERS = { none: "None", rc4: "V2", aes128: "AESV2", aes256: "AESV3" };

/**
 * Builds the Encrypt dictionary that a file with these parameters would carry, and opens the
 * handler with the password. A password that doesn't fit the sample only shows up later, since the
 * result of `open` is taken as present.
 */
function lockOf({ parameters }: ProtectedSample, password = "user"): DocumentSecurity {
  const { v, r, p, length, stmMethod, encryptMetadata, id } = parameters;
  const filters = `/CF << /F << /CFM /${CRYPT_FILTERS[stmMethod ?? "none"]} /Length 16 >> >> /StmF /F /StrF /F`;
  const text = `<< /Filter /Standard /V ${v} /R ${r} /P ${p} /Length ${length} /EncryptMetadata ${encryptMetadata} ${filters} >>`;
  const encrypt = parse(text) as PdfDict;
  // These values are arbitrary bytes, so they are set as string values instead of being spelled
  // out in the parsed text. Those that a sample lacks are left out.
  for (const key of ["o", "u", "oe", "ue", "perms"] as const) {
    const bytes = parameters[key];
    if (bytes) encrypt.entries.set(key === "perms" ? "Perms" : key.toUpperCase(), { kind: "string", bytes });
  }
  const first: PdfValue = { kind: "string", bytes: id };
  return new DocumentSecurity(
    StandardDecryptor.open(parameters, password)!,
    encrypt,
    [first, first],
    encryptMetadata,
    "1.7",
  );
}

/**
 * Throws the whole result when the file doesn't open, so that a failing test shows the status and
 * the reason.
 */
function unlock(bytes: Uint8Array, password = "user") {
  const result = decryptWithPassword(bytes, password);
  if (result.status !== "unlocked") throw new Error(JSON.stringify(result));
  return result;
}

// The encrypted file is made once for a sample and shared by its tests, so none of them may change
// its bytes.
describe.each(PROTECTED_SAMPLES)("under $name", (sample) => {
  const plain = plainFile(SITE_PLAN);
  const encrypted = encryptCopy(plain, lockOf(sample));

  test("a copy opens with its password alone and holds what the plain file held", () => {
    expect(latin1(encrypted)).not.toMatch(/Site plan|0 0 9 9 re/);
    // Metadata stays legible exactly when the sample says that it isn't encrypted.
    expect(latin1(encrypted).includes("<x:meta>")).toBe(!sample.parameters.encryptMetadata);
    expect(decryptWithPassword(encrypted)).toEqual({ status: "password" });
    const { bytes, lock } = unlock(encrypted);
    expect(contentOf(bytes)).toEqual(contentOf(plain));
    expect(lock.role).toBe("user");
    expect(unlock(encrypted, "owner").lock.role).toBe("owner");
  });

  test("an update keeps the original and changes what changed", () => {
    const { bytes, lock } = unlock(encrypted);
    // `toBe` asks for the same array: without a change the original itself comes back, with no
    // empty revision behind it.
    expect(encryptedUpdate(encrypted, bytes, bytes, lock)).toBe(encrypted);

    const { trailer } = PdfObjects.open(bytes);
    const info = trailer!.entries.get("Info") as { num: number };
    // Replaces the Info dictionary under its old number and adds an object that is reached through
    // it, so the update has to carry both a changed and a new object.
    const changed = appendObjects(bytes, {
      [info.num]: "<< /Title (As built) /Drawn 900 0 R >>",
      900: "<< /By (M. Ito) >>",
    });
    const updated = encryptedUpdate(encrypted, bytes, changed, lock);
    // The old bytes must stand untouched at the front; the update may only follow them.
    expect(Buffer.compare(updated.subarray(0, encrypted.length), encrypted)).toBe(0);
    expect(latin1(updated)).not.toMatch(/As built|M\. Ito/);
    const reopened = unlock(updated);
    expect(contentOf(reopened.bytes)).toEqual(contentOf(changed));

    const usesRc4 = lock.parts.handler.usesRc4;
    const newInfo = PdfObjects.open(updated).trailer!.entries.get("Info") as { num: number };
    // RC4 derives its key stream from the object number, so a changed object under its old number
    // would share the stream with its former content. With RC4 the Info therefore moves to a new
    // number; with the other methods it keeps the old one.
    expect(newInfo.num !== info.num).toBe(usesRc4);
  });

  test("the handler of a file opens that file and no other", () => {
    const { lock } = unlock(encrypted);
    expect(contentOf(decryptWithHandler(encrypted, lock)!)).toEqual(contentOf(plain));
    const others = PROTECTED_SAMPLES.filter((other) => other !== sample);
    // The same content under another sample's lock gives null, not an exception or garbled
    // content.
    for (const other of others) expect(decryptWithHandler(encryptCopy(plain, lockOf(other)), lock)).toBeNull();
    expect(decryptWithHandler(plain, lock)).toBeNull();
  });
});

test("a key keeps the bytes by which other programs know it", () => {
  // The first name spells its umlaut as the two bytes C3 B6, the third as the single byte F6.
  // Writing names from their decoded text could turn one spelling into the other, and the key
  // would no longer be found.
  const roles = "/Textk#C3#B6rper /P /Gr#F6#DFe /H1";
  const plain = plainFile({ ...SITE_PLAN, 3: SITE_PLAN[3]!.replace(">>", `/Roles << ${roles} >> >>`) });
  const { bytes } = unlock(encryptCopy(plain, lockOf(PROTECTED_SAMPLES[5]!)));
  expect(latin1(bytes)).toContain(roles);
});

test("metadata with a crypt filter of its own, a number listed in vain and a missing object keep no copy from opening", () => {
  const plain = plainFile({
    ...SITE_PLAN,
    3: SITE_PLAN[3]!.replace(">>", "/B 8 0 R >>"),
    6: "<< /Type /Metadata /Filter [/Crypt] /Length 8 >>\nstream\n<x:meta>\nendstream",
  });
  const text = latin1(plain);
  // Number 7 gets the offset at which object 5 stands, so the table lists an object that isn't
  // there. Number 8, which object 3 refers to, isn't listed at all.
  const row = `${String(text.indexOf("5 0 obj")).padStart(10, "0")} 00000 n`;
  // The row goes in behind the last row of the table, so the offsets of the objects and of the
  // table itself stay right.
  const copy = encryptCopy(
    Buffer.from(text.replace("trailer", `7 1\n${row} \ntrailer`), "latin1"),
    lockOf(PROTECTED_SAMPLES[5]!),
  );
  expect(contentOf(unlock(copy).bytes)).toEqual(contentOf(plain));
  // The dangling reference must not bring an object 8 into being.
  expect(PdfObjects.open(copy).get(8)).toBeUndefined();
});

/** A new revision behind a file written by this module. */
function appendObjects(file: Uint8Array, objects: Readonly<Record<number, string>>): Uint8Array {
  const start = latin1(file);
  // Both patterns rely on the exact layout that the writer gives the end of a file. The trailer
  // pattern takes the first trailer it finds, so the file should have a single revision.
  const previous = /startxref\n(\d+)\n%%EOF\n$/.exec(start)![1];
  const trailer = /trailer\n<< (.*) >>\n/.exec(start)![1];
  let text = start;
  let table = "xref\n";
  for (const [num, object] of Object.entries(objects)) {
    // The row must be made before the object is added, while the text's length is still the
    // object's offset. Every object gets a subsection of its own, so gaps between numbers don't
    // matter.
    table += `${num} 1\n${String(text.length).padStart(10, "0")} 00000 n \n`;
    text += `${num} 0 obj\n${object}\nendobj\n`;
  }
  return Buffer.from(
    `${text}${table}trailer\n<< ${trailer} /Prev ${previous} >>\nstartxref\n${text.length}\n%%EOF\n`,
    "latin1",
  );
}

test.each([PROTECTED_SAMPLES[1]!, PROTECTED_SAMPLES[5]!])(
  "leaves an unfilled signature to be found under $name",
  (sample) => {
    const encrypted = encryptCopy(plainFile(SITE_PLAN), lockOf(sample));
    const { bytes, lock } = unlock(encrypted);
    // Room for a signature of 8192 bytes, written as hex digits.
    const zeros = "0".repeat(16_384);
    const signature = `<< /Type /Sig /Filter /Adobe.PPKLite /Reason ( obj) /ByteRange [0 0 0 0] /Contents <${zeros}> >>`;
    const { num } = PdfObjects.open(bytes).trailer!.entries.get("Info") as { num: number };
    // The Info dictionary refers to the signature, so that it can be reached from the trailer.
    const signed = appendObjects(bytes, { [num]: "<< /V 800 0 R >>", 800: signature });
    const update = latin1(encryptedUpdate(encrypted, bytes, signed, lock).subarray(encrypted.length));
    // Two parts mean that the placeholder occurs exactly once. Its last three numbers are ten
    // digits wide, so real ones fit in later without moving a byte, and Contents must still be the
    // plain zeros and not an encrypted string.
    const parts = update.split("/ByteRange [0 0000000000 0000000000 0000000000]");
    expect(parts).toHaveLength(2);
    expect(parts[1]).toMatch(new RegExp(`^ /Contents <${zeros}> >>\nendobj`));
  },
);

test("an update of a file with a cross-reference stream ends in one", () => {
  const sample = PROTECTED_SAMPLES[5]!;
  const encrypted = encryptCopy(plainFile(SITE_PLAN), lockOf(sample));
  const { bytes, lock } = unlock(encrypted);
  const change = (title: string) => appendObjects(bytes, { 5: `<< /Title (${title}) >>` });
  const withStream = withCrossReferenceStream(encrypted);
  // The lock and the plain bytes come from the file without the stream. They fit this one too,
  // because the added section lists no objects.
  const updated = encryptedUpdate(withStream, bytes, change("As built"), lock);
  // The 4 in W is the width of an offset in bytes, the narrower of the two that the section writer
  // knows.
  expect(latin1(updated.subarray(withStream.length))).toMatch(/\/Type \/XRef .*\/W \[1 4 2\]/);
  expect(contentOf(unlock(updated).bytes)).toEqual(contentOf(change("As built")));
});

/** The same file with an empty cross-reference stream as its last section. */
function withCrossReferenceStream(file: Uint8Array): Uint8Array {
  const text = latin1(file);
  const previous = /startxref\n(\d+)\n%%EOF\n$/.exec(text)![1];
  const trailer = /trailer\n<< \/Size \d+ (.*) >>\n/.exec(text)![1];
  // Index [50 0] covers no rows, so objects are found through Prev. The old Size is dropped for
  // 51, one above the stream's own number, while the other trailer entries, such as those needed
  // to decrypt, come along.
  const dict = `<< /Type /XRef /Size 51 /W [1 4 2] /Index [50 0] /Length 0 /Prev ${previous} ${trailer} >>`;
  return Buffer.from(
    `${text}50 0 obj\n${dict}\nstream\n\nendstream\nendobj\nstartxref\n${text.length}\n%%EOF\n`,
    "latin1",
  );
}

test.each([
  ["a plain original", (plain: Uint8Array) => [plain, plain, plain], "the original file is not encrypted"],
  [
    "an encrypted copy",
    (plain: Uint8Array, locked: Uint8Array) => [locked, plain, locked],
    "the file is already encrypted",
  ],
] as const)("refuses to update %s", (_, files, message) => {
  // Each case picks the original, the plain file before and the file after from these two: first
  // an original without encryption, then a changed file that is encrypted already.
  const plain = plainFile(SITE_PLAN);
  const lock = lockOf(PROTECTED_SAMPLES[1]!);
  const [original, before, after] = files(plain, encryptCopy(plain, lock)) as [Uint8Array, Uint8Array, Uint8Array];
  expect(() => encryptedUpdate(original, before, after, lock)).toThrow(message);
});

test("an Encrypt dictionary spread over several objects still opens the copies made from it", () => {
  const text = latin1(encryptCopy(plainFile(SITE_PLAN), lockOf(PROTECTED_SAMPLES[3]!)));
  const owner = /\/O (<[0-9A-F]+>)/.exec(text)![1]!;
  const [head, table] = text.split("xref\n0 1\n") as [string, string];
  // Padded to the length of the text it replaces, the three characters of the key included, so
  // that the offsets of the objects behind it still hold.
  const reference = "/O 70 0 R".padEnd(owner.length + 3);
  const spread = `${head.replace(`/O ${owner}`, reference)}70 0 obj\n${owner}\nendobj\n`;
  // Object 70 begins where the old table stood, which is the length of the unchanged head.
  const offset = String(head.length).padStart(10, "0");
  // The subsection for 70 goes before the one that starts at 0, and startxref moves on by the
  // length of the added object.
  const file = `${spread}xref\n70 1\n${offset} 00000 n \n0 1\n${table}`.replace(
    /startxref\n\d+/,
    `startxref\n${spread.length}`,
  );
  const { bytes, lock } = unlock(Buffer.from(file, "latin1"));
  // A second copy made with this lock opens only if the owner string was drawn into the
  // dictionary: object 70 would be encrypted or renumbered there, and the password could not be
  // checked.
  expect(contentOf(unlock(encryptCopy(bytes, lock)).bytes)).toEqual(contentOf(bytes));
  expect(decryptWithHandler(Buffer.from(file, "latin1"), lock)).toEqual(bytes);
});

describe("a key that nothing in the file proves", () => {
  const key = Uint8Array.from({ length: 32 }, (_, i) => 5 * i + 1);
  // Flips the lowest bit of every byte, so the wrong key has the right length and differs
  // throughout.
  const wrong = key.map((byte) => byte ^ 1);
  // A deflated page gives the check something to go by: bytes decrypted with a wrong key hardly
  // ever inflate.
  const page = deflateSync(Buffer.from("0 0 9 9 re f")).toString("latin1");
  const plain = plainFile({
    ...SITE_PLAN,
    4: `<< /Filter /FlateDecode /Length ${page.length} >>\nstream\n${page}\nendstream`,
  });

  test.each([
    ["rc4", "V2", 4, 16],
    ["aes128", "AESV2", 4, 16],
    ["aes256", "AESV3", 5, 32],
  ] as const)("is judged by what it gives: %s", (method, cfm, v, length) => {
    const filter = `<< /Filter /Certificates /V ${v} /CF << /F << /CFM /${cfm} >> >> /StmF /F /StrF /F >>`;
    // The cipher takes the first 16 or 32 bytes of the key, as the row says.
    const handlerOf = (bytes: Uint8Array) => StandardDecryptor.fromPublicKey(bytes.slice(0, length), -4, method);
    const lock = new DocumentSecurity(handlerOf(key), parse(filter) as PdfDict, null, true, "2.0");
    const encrypted = encryptCopy(plain, lock);
    const opened = decryptWithKey(encrypted, handlerOf(key));
    // If the file didn't open, the left side is false and the comparison fails; the test of the
    // status also lets the compiler accept `bytes`.
    expect(opened.status === "unlocked" && contentOf(opened.bytes)).toEqual(contentOf(plain));
    expect(decryptWithKey(encrypted, handlerOf(wrong))).toEqual({ status: "key" });
    expect(decryptWithKey(plain, handlerOf(key))).toEqual({ status: "plain" });
    // Without the Standard handler a password can't help, so the answer names the handler and
    // doesn't ask for a password.
    expect(decryptWithPassword(encrypted)).toEqual({
      status: "unsupported",
      reason: "the file uses the Certificates security handler",
    });
  });
});

describe("a lock", () => {
  // The handler and the empty dictionary merely fill the constructor; these tests use the number
  // counter alone.
  const lockAt = (next: number) => {
    const handler = StandardDecryptor.fromPublicKey(new Uint8Array(16), -4, "rc4");
    return new DocumentSecurity(handler, { kind: "dict", entries: new Map() }, null, true, "1.7", next);
  };
  const zeros = (count: number) => new Uint8Array(count);

  test("never gives out a number twice, and jumps once", () => {
    const lock = lockAt(0);
    // A start of 0 is raised to 1, so 1 to 3 are given out and 4 is next.
    expect(lock.reserveNumbers(3, 0, null)).toBe(1);
    // The floor lifts the start from 4 to 10, and the bytes 0, 1, 0 make a jump of 256: 266 and
    // 267 are given out.
    expect(lock.reserveNumbers(2, 10, () => Uint8Array.of(0, 1, 0))).toBe(266);
    // The source is passed again, but the lock has jumped already, so it goes on at 268 and
    // ignores the lower floor.
    expect(lock.reserveNumbers(1, 5, () => Uint8Array.of(0, 1, 0))).toBe(268);
  });

  test("runs out of numbers and of patience with an error", () => {
    // 8,388,000 and 1000 more pass the end of 8,388,607, whether or not a jump is due.
    expect(() => lockAt(8_388_000).reserveNumbers(1000, 0, null)).toThrow("too many objects");
    // The numbers would fit, but a 32nd of what is left is 268, below the 4096 that a jump needs.
    expect(() => lockAt(8_380_000).reserveNumbers(10, 0, zeros)).toThrow("too many objects");
    // Here the room is 9018, enough for a jump. Three bytes of 255 make 16,777,215, above the
    // usable 16,773,480, so all 64 draws are thrown away.
    expect(() => lockAt(8_100_000).reserveNumbers(10, 0, () => new Uint8Array(3).fill(255))).toThrow(
      "no usable number",
    );
    expect(() => lockAt(1).reserveNumbers(10, 0, () => zeros(2))).toThrow("too few bytes");
  });

  // In revision 2 the bit 4 stands for both kinds of printing; from 3 on, the finer one needs its
  // own 2048. Modify brings assemble along in both, as annotate does fill-forms.
  test.each<[number, number, Permission[]]>([
    [2, 4, ["print", "print-high"]],
    [2, 32, ["annotate", "fill-forms"]],
    [3, 4, ["print"]],
    [3, 8, ["modify", "assemble"]],
    [4, 32 | 2048, ["annotate", "fill-forms", "print-high"]],
  ])("of revision %i with the bits %i allows %j", (revision, permissions, allowed) => {
    const names: Permission[] = [
      "print",
      "modify",
      "copy",
      "annotate",
      "fill-forms",
      "accessibility",
      "assemble",
      "print-high",
    ];
    // `allows` reads just these three fields, so a bare object can stand for a handler.
    const handler = { role: "user", revision, permissions } as StandardDecryptor;
    const lock = new DocumentSecurity(handler, { kind: "dict", entries: new Map() }, null, true, "1.7");
    expect(names.filter((name) => lock.allows(name)).sort()).toEqual(allowed.toSorted());
    const owner = new DocumentSecurity(
      { ...handler, role: "owner" } as StandardDecryptor,
      lock.parts.encrypt,
      null,
      true,
      "",
    );
    // The owner has the same narrow bits and may still do everything, since the role is looked at
    // first.
    expect(names.every((name) => owner.allows(name))).toBe(true);
  });
});

// Numbers may not have an exponent in PDF, hence the long forms. Of the names, U+00E9 fits one
// byte and gives E9, U+0141 doesn't and gives its UTF-8 bytes, and stored raw bytes win over the
// decoded name.
test.each<[PdfValue, string]>([
  [1e-7, "0.0000001"],
  [1e21, "1000000000000000000000"],
  [Number.NaN, "0"],
  [-1.5, "-1.5"],
  [{ kind: "name", name: "A B#\u00e9" }, "/A#20B#23#E9"],
  [{ kind: "name", name: "\u0141" }, "/#C5#81"],
  [{ kind: "name", name: "\u00e9", raw: Uint8Array.of(0xc3, 0xa9) }, "/#C3#A9"],
  [
    [{ kind: "ref", num: 3, gen: 1 }, null, true, { kind: "string", bytes: Uint8Array.of(0, 0xab) }],
    "[3 1 R null true <00AB>]",
  ],
])("writes %j as %s, which reads back the same", (value, text) => {
  expect(pdfValueText(value)).toBe(text);
  const back = parse(text);
  // The texts are compared, not the values: NaN, for one, comes back as 0.
  expect(pdfValueText(back)).toBe(text);
});
