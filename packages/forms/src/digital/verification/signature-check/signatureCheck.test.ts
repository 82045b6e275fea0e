/*
 * Builds small PDF files, signs them with test keys, changes them and asserts what the signature
 * check then reports. `signed` makes the file, helpers such as `replace`, `update` and `hide`
 * alter it, and `checkOf` runs the check. Two large tables pair a change with its outcome: the
 * first states the exact result, the second demands that the change is noticed. The tests after
 * them cover several signers, older signature kinds, missing certificates, revocation and time
 * stamps, with OpenSSL in the role of the authority's servers. Some helpers edit the file in
 * place, so an unchanged file has to be checked before its changed form.
 */
import { spawnSync } from "node:child_process";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterAll, describe, expect, test } from "vitest";
import { w } from "../../asn1/derWriter";
import { TrustStore } from "../../certificates/trustStore";
import { digest } from "../../keys/provider/digests";
import { importSigningKey, keySigner } from "../../keys/provider/signingKeys";
import { authorityFile, certificateOf } from "../../test-files/authority";
import { checkAsDrawn } from "../../test-files/checkAsDrawn";
import { hasOpenssl, Openssl } from "../../test-files/openssl";
import { CONTRACT, contract, type Objects, revise, signAs, signFile, stream } from "../../test-files/signedFiles";
import { requestTimestamp } from "../../time-stamps/requestTimestamp";
import { writeDss } from "../../validation-data/writeDss";
import { readSigningDate } from "./readPdfDate";
import type { SignatureCheckOptions } from "./signatureCheck";

const trust = new TrustStore();
// Only the root is trusted, so a signer counts as valid here only if the certificates between the
// two are found. Tests that need other trust pass a store of their own.
trust.add(certificateOf("root"));

/**
 * The options are spread last, so a test can replace the shared trust store. Raw bytes are
 * accepted as well because `writeDss` returns those and not a `TestFile`.
 */
async function checkOf(file: TestFile | Uint8Array, options: Partial<SignatureCheckOptions> = {}) {
  const bytes = file instanceof TestFile ? file.bytes() : file;
  return (await checkAsDrawn(bytes, { trust, ...options })).signatures;
}

/**
 * A function and not a constant, since helpers edit the file they get. The `changes` replace
 * objects of the contract before signing, so the signature covers them.
 */
const signed = (changes: Objects = {}) => signFile(contract(changes), (bytes) => signAs("rsa", bytes));
/**
 * Object numbers recur in all the tables: 1 is the catalog, 3 the page, 4 its content, 5 the form,
 * 6 the price field, 7 the signature field and 8 the signature dictionary.
 */
const SIGNATURE = CONTRACT[8]!;
const PAGE = CONTRACT[3]!;
/**
 * Certification needs both ends: the catalog's `/Perms` points to the signature, and the
 * signature's reference carries the level. Level 1 permits no changes, 2 permits filling in and
 * signing, 3 also permits markups.
 */
const certified = (level: number) => ({
  1: CONTRACT[1]!.replace(" >>", " /Perms << /DocMDP 8 0 R >> >>"),
  8: SIGNATURE.replace(
    "/Reason",
    `/Reference [<< /TransformMethod /DocMDP /TransformParams << /P ${level} >> >>] /Reason`,
  ),
});

/** The signature dictionary as it stands in a signed file. */
const dictionaryOf = ({ text }: TestFile) => /8 0 obj\n(<<[\s\S]*?>>)\nendobj/.exec(text)![1]!;

/**
 * Throws when nothing changed, so a pattern that no longer fits can't let a test pass unnoticed.
 * The replacements used in this file keep the length of the text; otherwise offsets and byte
 * ranges would shift and a different problem would be tested.
 */
const replace = (from: string | RegExp, to: string) => (file: TestFile) => {
  const text = file.text.replace(from, to);
  if (text === file.text) throw new Error("Nothing was replaced");
  file.text = text;
  return file;
};
/**
 * Takes the objects first and the file later, so that a table row can describe the change before
 * any file exists.
 */
const update = (objects: Objects) => (file: TestFile) => revise(file, objects);
/** Adds objects that only a reader finds that doesn't go by the cross-reference data. */
const hide = (file: TestFile, objects: Objects) => {
  // The position of the last table is read before anything is added and then written again at the
  // new end. The cross-reference data therefore doesn't know the added objects, and only a reader
  // that scans the file for objects meets them.
  const start = Number(/startxref\n(\d+)\n%%EOF\n$/.exec(file.text)![1]);
  for (const [num, body] of Object.entries(objects)) file.object(Number(num), body);
  return file.end(start);
};
/**
 * An annotation takes two changes: the new object itself and a page that lists it.
 */
const markup = { 3: PAGE.replace("6 0 R", "6 0 R 20 0 R"), 20: "<< /Type /Annot /Subtype /Ink /Rect [0 0 9 9] >>" };
/**
 * Here the page's annotations stand in an object of their own, so a later revision can lengthen
 * the list without touching the page.
 */
const LISTED_APART: Objects = { 3: PAGE.replace("[6 0 R 7 0 R]", "9 0 R"), 9: "[6 0 R 7 0 R]" };
/** How other programs add a place for a signature. */
const otherField = {
  9: "[6 0 R 7 0 R 20 0 R]",
  20: "<< /Type /Annot /Subtype /Widget /FT /Sig /T (builder) >>",
  21: stream("/Subtype /Form /BBox [0 0 9 9]", "(nobody uses this) Tj"),
};
/**
 * Only the price changes, from 100 to 200.
 */
const filled = { 6: CONTRACT[6]!.replace("100", "200") };

/** What was done to a signed file, and the badge, document, digest and permission of its signature after that. */
test.each<[string, (file: TestFile) => TestFile, string, Objects?]>([
  ["nothing", (file) => file, "valid ok valid unmodified"],
  ["line ends at its end", (file) => file.write("\r\n \0"), "valid ok valid unmodified"],
  ["other content", replace("0 0 9 9 re", "0 0 8 9 re"), "invalid ok invalid unmodified"],
  ["another reason", replace("(seen)", "(paid)"), "invalid ok invalid unmodified"],
  [
    "a moved byte range",
    replace(/ByteRange \[0 00000(\d+) /, "ByteRange [0 00001$1 "),
    "invalid bad-byte-range unsupported unmodified",
  ],
  [
    "a byte range past the end",
    replace(/(ByteRange \[0 \d+ \d+) 0/, "$1 9"),
    "invalid bad-byte-range unsupported unmodified",
  ],
  [
    "a cut signature",
    replace(/(Contents <.{400}).{2000}/, `$1${"0".repeat(2000)}`),
    "invalid damaged-signature unsupported unmodified",
  ],
  ["objects beside the signature", replace(/0000>/, "00> >"), "invalid bad-byte-range unsupported unmodified"],
  ["a filled field", update(filled), "valid ok valid allowed"],
  ["a markup", update(markup), "valid ok valid allowed"],
  ["other page content later", update({ 4: stream("", "0 0 8 8 re f") }), "unknown ok valid warning"],
  [
    "a later signature dictionary",
    (file) => revise(file, { 8: dictionaryOf(file).replace("seen", "paid") }),
    "invalid cannot-verify unsupported unmodified",
  ],
  [
    "a copied signature dictionary",
    (file) => revise(file, { 7: CONTRACT[7]!.replace("8 0", "21 0"), 21: dictionaryOf(file).replace("seen", "paid") }),
    "invalid cannot-verify unsupported unmodified",
  ],
  [
    "a hidden second dictionary",
    (file) => hide(file, { 8: dictionaryOf(file).replace("seen", "paid") }),
    "invalid cannot-verify unsupported unmodified",
  ],
  ["certified, a filled field", update(filled), "valid ok valid allowed", certified(2)],
  ["certified, a markup", update(markup), "invalid ok valid disallowed", certified(2)],
  ["certified, a longer list", update(otherField), "valid ok valid allowed", { ...certified(2), ...LISTED_APART }],
  [
    "certified, a longer list, where the catalog tells its panel twice",
    update(otherField),
    "valid ok valid allowed",
    {
      ...certified(2),
      ...LISTED_APART,
      1: certified(2)[1].replace("/Pages", "/PageMode /UseOC /PageMode /UseOutlines /Pages"),
    },
  ],
  [
    "certified, a new list",
    update({ ...otherField, 3: LISTED_APART[3]!, 9: "[20 0 R]" }),
    "valid ok valid allowed",
    { ...certified(2), 3: PAGE.replace("/Annots [6 0 R 7 0 R]", "") },
  ],
  ["certified for markups, a markup", update(markup), "valid ok valid allowed", certified(3)],
  ["certified for nothing, a filled field", update(filled), "invalid ok valid disallowed", certified(1)],
])("a signed file with %s", async (_, change, expected, objects) => {
  // The objects go in before signing and the change comes after it. Rows without objects pass
  // `undefined`, which selects the unchanged contract.
  const checks = await checkOf(change(await signed(objects)));
  const states = checks.map(({ badge, document, digest: state, permission }) => [
    badge,
    document,
    state,
    permission.status,
  ]);
  // Comparing with a list of one also demands that no second signature shows up, which matters for
  // the rows with copied or hidden dictionaries.
  expect(states.map((state) => state.join(" "))).toEqual([expected]);
  // Where the readings of the file disagree, neither "seen" nor "paid" may be shown as the reason,
  // so the texts must come back blank.
  if (expected.includes("cannot-verify")) expect(checks[0]).toMatchObject({ field: "", reason: null });
});

const CATALOG = CONTRACT[1]!;
const FIELD = CONTRACT[6]!;
const SIGNED_FIELD = CONTRACT[7]!;
/** A second set of pages that waits in the signed file. */
const OTHER_PAGES = {
  20: "<< /Type /Pages /Kids [21 0 R] /Count 1 >>",
  21: PAGE.replace("2 0 R", "20 0 R").replace("4 0 R", "22 0 R"),
  22: stream("", "0 0 1 1 re f"),
};
/**
 * Called twice with the same `look` and different `data`, this gives the stamp as it was signed
 * and as it was changed later.
 */
const withStamp = (look: string, data: string): Objects => ({
  3: PAGE.replace("6 0 R", "6 0 R 20 0 R"),
  20: "<< /Type /Annot /Subtype /Stamp /Rect [0 0 9 9] /AP << /N 21 0 R >> >>",
  21: stream(`${look} /BBox [0 0 9 9]`, data),
});
/**
 * The lock goes into the signature field, either as a dictionary or as a reference such as `20 0
 * R`, which a later revision could exchange.
 */
const locking = (lock: string) => ({ 7: SIGNED_FIELD.replace(" /P", ` /Lock ${lock} /P`) });
const LOCKS_PRICE = locking("<< /Action /Include /Fields [(price)] >>");
const raised = FIELD.replace("100", "900");
const previousTable = ({ text }: TestFile) => /startxref\n(\d+)\n%%EOF\n$/.exec(text)![1]!;
/**
 * Appends a handwritten cross-reference table with a single section. The start is taken before
 * writing because `startxref` must point at the word `xref`, and `/Prev` keeps the older tables
 * reachable. `/Size 40` lies above every object number used here.
 */
const tableOf = (file: TestFile, row: string, more = "") => {
  const [start, previous] = [file.text.length, previousTable(file)];
  file.write(`xref\n${row}\ntrailer\n<< /Size 40 /Root 1 0 R /Prev ${previous}${more} >>\n`);
  return file.end(start);
};
/**
 * Table rows need offsets of exactly ten digits. A shift moves the offset off the start of the
 * object: with 3 it points behind the `4 0` of `4 0 obj`.
 */
const place = (file: TestFile, num: number, shift = 0) => String(file.offsets.get(num)! + shift).padStart(10, "0");

/** Ways to cover with a picture what a certified form says. */
function forgedLooks(): [string, Objects, (file: TestFile) => TestFile][] {
  // The rectangle and the picture in object 22 are large enough to lie over the form's own text.
  const shown = "/Rect [0 0 99 99] /AP << /N 22 0 R >>";
  const widget = `<< /Type /Annot /Subtype /Widget /FT /Tx ${shown} >>`;
  const signature = (more: string) => widget.replace("/Tx", `/Sig ${more}`);
  // An empty signature field without a picture. Adding one is a change that a certified form
  // otherwise allows, so in the rows that use it the refusal has to come from something else.
  const free = "<< /Type /Annot /Subtype /Widget /FT /Sig /T (builder) /Rect [0 0 1 1] >>";
  const cover = { 22: stream("/Type /XObject /Subtype /Form /BBox [0 0 99 99]", "0 0 99 99 re f") };
  const listed = PAGE.replace("7 0 R", "7 0 R 20 0 R");
  const longer = "[6 0 R 7 0 R 20 0 R]";
  // Gives the signature field a picture before signing, so that the later revision exchanges
  // something that was signed.
  const dressed = { 7: SIGNED_FIELD.replace("/P ", "/AP << /N 22 0 R >> /P ") };
  // A page with two `/Contents` entries, of which programs may pick either. In `20 % 4`, the
  // percent sign starts a comment that runs to the line's end, so the tokens that remain are `20 0
  // R`.
  const twice = (mark: string) => ({ 3: PAGE.replace("/Contents 4 0 R", `/Contents ${mark} /Contents 4 0 R`) });
  // Each case holds its name, the objects that are in the file when it is signed, and the objects
  // that a later revision writes.
  const cases: [string, Objects, Objects][] = [
    ["a widget that waited for it", { 20: widget, ...cover }, { 3: listed }],
    ["a widget that waited for a longer list", { ...LISTED_APART, 20: widget, ...cover }, { 9: longer }],
    ["a widget in the list itself", {}, { 3: PAGE.replace("7 0 R", `7 0 R ${widget}`), ...cover }],
    ["another list that waited for it", { 9: longer, 20: widget, ...cover }, { 3: LISTED_APART[3]! }],
    ["a list that has a new text field", LISTED_APART, { 9: longer, 20: widget, ...cover }],
    ["a list in another order", LISTED_APART, { 9: "[7 0 R 6 0 R]" }],
    ["a list with something gone", LISTED_APART, { 9: "[7 0 R]" }],
    [
      "a list that is used otherwise too",
      { ...LISTED_APART, 1: CATALOG.replace("/Pages", "/Other 9 0 R /Pages") },
      { 9: longer, 20: free },
    ],
    ["a field that seems signed", {}, { 3: listed, 20: signature("/V << >> /Parent 7 0 R"), ...cover }],
    [
      "a field that seems signed elsewhere",
      {},
      { 3: listed, 20: signature("/V 21 0 R /Parent 7 0 R"), 21: "<< /Type /Sig >>", ...cover },
    ],
    ["a field signed by another's signature", {}, { 3: listed, 20: signature("/V 8 0 R /Parent 7 0 R"), ...cover }],
    ["a look without a signature", { 3: listed, 20: free }, { 20: signature("/T (builder)"), ...cover }],
    ["another look of the signature", { ...dressed, ...cover }, { 7: dressed[7].replace("22", "23"), 23: cover[22] }],
    ["another picture of the signature", { ...dressed, ...cover }, { 22: cover[22].replace("0 0 99", "9 9 99") }],
    ["content that some programs read", twice("20 0 R"), { 20: cover[22] }],
    ["content behind a comment", twice("20 % 4\n0 R"), { 20: cover[22] }],
    ["content behind a stray bracket", { 3: PAGE.replace(" >>", " > /Contents 20 0 R >>") }, { 20: cover[22] }],
    ["content with an odd number", { 3: PAGE.replace("4 0 R", "4 0 R /Contents 20.0 0 R") }, { 20: cover[22] }],
    ["another catalog that nothing leads to", OTHER_PAGES, { 23: CATALOG.replace("2 0 R", "20 0 R") }],
  ];
  // All cases are certified at level 2. A case that prepares its own catalog would overwrite the
  // certified one in the spread, losing `/Perms`, so that entry is put into the prepared catalog
  // again.
  return cases.map(([name, prepared, changes]) => [
    name,
    {
      ...certified(2),
      ...prepared,
      ...(prepared[1] && { 1: prepared[1].replace(" >>", " /Perms << /DocMDP 8 0 R >> >>") }),
    },
    update(changes),
  ]);
}

/** What somebody prepared before the file was signed, and then did to it: none of it may pass. */
test.each<[string, Objects, (file: TestFile) => TestFile]>([
  [
    "another root",
    { ...OTHER_PAGES, 19: CATALOG.replace("2 0", "20 0") },
    (f) => revise(f, {}, "/Size 40 /Root 19 0 R"),
  ],
  ["a root in the trailer", OTHER_PAGES, (f) => revise(f, {}, `/Size 40 /Root ${CATALOG.replace("2 0 R", "20 0 R")}`)],
  ...["/FT /Tx", "/ByteRange []"].flatMap((mark): [string, Objects, (file: TestFile) => TestFile][] => {
    // The mark is an entry that belongs to a form field or a signature. Carrying it must not get a
    // page, a catalog or layers treated as one, so a change to them still has to be noticed.
    const page = PAGE.replace("/Type", `${mark} /Type`);
    const catalog = CATALOG.replace("/Type", `${mark} /Type`);
    // The layer is hidden when the file is signed and shown by the revision, so the same signed
    // objects would draw something else.
    const layers = (state: string) => `<< ${mark} /OCGs [21 0 R] /D << /${state} [21 0 R] >> >>`;
    // Three cases for each of the two marks, six in all.
    return [
      [`a page with ${mark}`, { ...OTHER_PAGES, 3: page }, update({ 3: page.replace("4 0 R", "22 0 R") })],
      [`a catalog with ${mark}`, { ...OTHER_PAGES, 1: catalog }, update({ 1: catalog.replace("2 0 R", "20 0 R") })],
      [
        `layers with ${mark}`,
        { 1: CATALOG.replace("/Pages", "/OCProperties 20 0 R /Pages"), 20: layers("OFF"), 21: "<< /Type /OCG >>" },
        update({ 20: layers("ON") }),
      ],
    ];
  }),
  [
    "layers listed as validation data",
    { 1: CATALOG.replace("/Pages", "/OCProperties 20 0 R /DSS << /VRI 20 0 R >> /Pages"), 20: "<< /D << >> >>" },
    update({ 20: "<< /D << /BaseState /OFF >> >>" }),
  ],
  [
    "another kind of form",
    { 20: stream("", "<xdp/>") },
    update({ 5: CONTRACT[5]!.replace("/Fields", "/XFA 20 0 R /Fields") }),
  ],
  ...["/Type /ObjStm /N 0 /First 0", "/Type /Metadata"].map((look): [string, Objects, (file: TestFile) => TestFile] => [
    `a stamp's picture with ${look}`,
    { ...certified(2), ...withStamp(look, "100") },
    update({ 21: withStamp(look, "900")[21]! }),
  ]),
  [
    "an exchanged lock",
    { ...locking("20 0 R"), 20: "<< /Action /Include /Fields [(price)] >>" },
    update({ 6: raised, 20: "<< /Action /Include /Fields [] >>" }),
  ],
  ["a locked field with another name", LOCKS_PRICE, update({ 6: raised.replace("price", "other") })],
  ["a locked field taken off its page", LOCKS_PRICE, update({ 3: PAGE.replace("6 0 R ", "") })],
  [
    "a field under a locked one",
    {
      ...locking("<< /Action /Include /Fields [(money)] >>"),
      5: CONTRACT[5]!.replace("6 0 R", "20 0 R"),
      6: FIELD.replace("/FT", "/Parent 20 0 R /FT"),
      20: "<< /T (money) /Kids [6 0 R] >>",
    },
    update({ 6: raised.replace("/FT", "/Parent 20 0 R /FT") }),
  ],
  [
    "another font for a locked field",
    {
      ...LOCKS_PRICE,
      6: FIELD.replace("/FT", "/AP << /N 21 0 R >> /FT"),
      20: "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>",
      21: stream("/Subtype /Form /BBox [0 0 9 9] /Resources << /Font << /F 20 0 R >> >>", "(100) Tj"),
    },
    update({ 20: "<< /Type /Font /Subtype /Type3 >>" }),
  ],
  ...forgedLooks(),
  ["page content that only a rebuilt file shows", {}, (f) => hide(f, { 4: stream("", "0 0 1 1 re f") })],
  ["a table that points beside an object", {}, (f) => tableOf(f, `4 1\n${place(f, 4, 3)} 00000 n `)],
  [
    "an object that only some readers take for free",
    { 3: PAGE.replace("4 0 R", "[4 0 R 20 0 R]"), 20: stream("", "0 0 1 1 re f") },
    (f) => {
      // Has to be read first, as the lines below append to the file and the expression looks only
      // at its end.
      const previous = previousTable(f);
      const start = f.text.length;
      // The stream lists object 20 as in use at its real offset. Ending with the previous position
      // keeps the stream out of the chain, so the table written next still continues from the
      // original one.
      f.crossReferences(30, [[20, 1, f.offsets.get(20)!, 0]], "/Size 40 /Root 1 0 R").end(Number(previous));
      // The table calls object 20 free, while `/XRefStm` leads to the stream that calls it used.
      // Which of the two wins depends on whether a reader follows that entry.
      return tableOf(f, "20 1\n0000000000 00001 f ", ` /XRefStm ${start}`);
    },
  ],
])("a signed file doesn't pass with %s", async (_, prepared, change) => {
  const file = await signed(prepared);
  // The prepared file has to pass first, or the refusal after the change would prove nothing. The
  // same object is changed next, so the two checks can't swap places.
  expect(await checkOf(file)).toMatchObject([{ badge: "valid" }]);
  const [check] = await checkOf(change(file));
  expect(check!.badge).not.toBe("valid");
  // The badge alone could fail for an unrelated reason; the permission shows that the change
  // itself was noticed.
  expect(check!.permission.status).toMatch(/warning|disallowed/);
});

test("a signature that only some readers would find is listed as one that can't be verified", async () => {
  const file = await signed();
  // By the cross-reference data the field points to dictionary 8, by the objects in the file to
  // its copy 21. Each is seen by one reading only, so both are listed and neither can be verified.
  const objects = { 7: CONTRACT[7]!.replace("8 0 R", "21 0 R"), 21: dictionaryOf(file) };
  expect(await checkOf(hide(file, objects))).toMatchObject([
    { document: "cannot-verify", field: "", sigObject: 8 },
    { document: "cannot-verify", field: "", sigObject: 21, reason: null },
  ]);
});

test("a signature doesn't count for a field that got it later", async () => {
  // The second field is empty when the file is signed and borrows signature 8 in a later revision.
  // The first field keeps its result, while the borrowed one gets an entry that fails.
  const file = await signed({ 5: CONTRACT[5]!.replace("7 0 R", "7 0 R 20 0 R"), 20: "<< /FT /Sig /T (builder) >>" });
  const checks = await checkOf(revise(file, { 20: "<< /FT /Sig /T (builder) /V 8 0 R >>" }));
  expect(checks.map(({ badge, document }) => [badge, document])).toEqual([
    ["valid", "ok"],
    ["invalid", "cannot-verify"],
  ]);
});

test("two people sign one after the other", async () => {
  const first = await signed();
  // The second signer's field and dictionary come in a revision after the first signature. That
  // leaves the first one valid, but it no longer covers the whole file, and it counts as revision
  // 1 beside revision 2.
  const second = revise(first, {
    5: CONTRACT[5]!.replace("7 0 R", "7 0 R 21 0 R"),
    3: PAGE.replace("7 0 R", "7 0 R 21 0 R"),
    21: CONTRACT[7]!.replace("owner", "builder").replace("8 0 R", "22 0 R"),
    22: SIGNATURE,
  });
  const checks = await checkOf(await signFile(second, (bytes) => signAs("p256", bytes)));
  expect(checks).toMatchObject([
    { field: "owner", badge: "valid", signer: "Ada Müller", coversWholeFile: false, revision: 1, reason: "seen" },
    { field: "builder", badge: "valid", signer: "Ben", coversWholeFile: true, revision: 2 },
  ]);
});

/**
 * Changes nothing but the subfilter, so each test has to supply contents of the matching form
 * itself.
 */
const kind = (name: string) => ({ 8: SIGNATURE.replace("adbe.pkcs7.detached", name) });

test("older kinds of signatures are checked", async () => {
  // A bare RSA signature has no room for certificates, so the signer's stands beside it under
  // `/Cert`, written as a hex string.
  const certificate = `/Cert <${Buffer.from(certificateOf("rsa").der).toString("hex")}>`;
  for (const [name, state] of [
    ["SHA-1", "weak"],
    ["SHA-256", "valid"],
  ] as const) {
    const signer = keySigner(await importSigningKey(authorityFile("rsa.key"), name));
    const bare = contract({ 8: kind("adbe.x509.rsa_sha1")[8].replace("/Reason", `${certificate} /Reason`) });
    // The raw signature is wrapped in an octet string, the form that the reader unwraps before it
    // tries the digests.
    const file = await signFile(bare, async (bytes) => w.octets(await signer.sign(bytes)));
    expect(await checkOf(file)).toMatchObject([{ digest: state, signatureAlgorithm: `RSA with ${name}` }]);
    // The same key and digest no longer verify once the page content differs. This edits the file
    // in place and so comes last.
    expect(await checkOf(replace("9 9 re", "8 9 re")(file))).toMatchObject([{ digest: "invalid" }]);
  }
});

test("a signer whose certificate isn't the one named under the signature doesn't count", async () => {
  // Joins the parsed fields of one certificate with the encoded bytes of another, so the signature
  // names a certificate that isn't the signer's. The chain still brings the real one.
  const other = { ...certificateOf("rsa"), der: certificateOf("office").der };
  const file = await signFile(contract(), (bytes) =>
    signAs("rsa", bytes, { certificate: other, chain: [certificateOf("rsa")] }),
  );
  expect(await checkOf(file)).toMatchObject([{ digest: "invalid", badge: "invalid" }]);
});

test("a signer who isn't trusted, or whose certificate is missing, is told apart", async () => {
  const file = await signed();
  // With an empty store the path ends at Lane Office, as its issuer is neither trusted nor in the
  // signature. That makes the signer unknown, not invalid.
  expect(await checkOf(file, { trust: new TrustStore() })).toMatchObject([
    { badge: "unknown", trust: "untrusted", chainProblems: ["Issuer of Lane Office not found"] },
  ]);
  const alone = await signFile(contract(), (bytes) => signAs("rsa", bytes, { chain: [] }));
  // Answers for one address only, with the certificate that the signature leaves out; every other
  // request gets null. The same file thus goes from "unknown" to "valid" through the download
  // alone.
  const fetchRevocation = async ({ url }: { url: string }) =>
    url === "http://ca.test/office.cer" ? certificateOf("office").der : null;
  expect(await checkOf(alone)).toMatchObject([{ badge: "unknown" }]);
  expect(await checkOf(alone, { fetchRevocation })).toMatchObject([{ badge: "valid" }]);
});

const DAY = 86_400_000;

describe.skipIf(!hasOpenssl)("with the servers of an authority", () => {
  const openssl = new Openssl();
  afterAll(() => openssl.close());
  // Cut to whole seconds because revocation lists store no fractions. Otherwise the comparison
  // with `revokedAt` would miss by some milliseconds.
  const now = Math.floor(Date.now() / 1000) * 1000;
  // All times are distances from `now` in milliseconds, negative for the past. Without `revoked`
  // the list names nobody.
  const crl = (from: number, until: number, revoked?: number) =>
    openssl.crl({
      from: now + from,
      until: now + until,
      ...(revoked !== undefined && { revoked: { rsa: now + revoked } }),
    });
  // The fetch function hands the request to OpenSSL directly, so no network is needed and each
  // stamp fits the signature it was asked for.
  const stamped = (signature: Uint8Array) =>
    requestTimestamp(
      "http://tsa.test",
      signature,
      async (_, { body }) => new Response(new Uint8Array(openssl.timestamp(body))),
    );

  test("revocation lists in the file count, the newest first", async () => {
    const file = (await signed()).bytes();
    // The first list is three days old and names nobody. The second, a day old, revokes the signer
    // as of two days ago. The third is from now and dates the revocation an hour ahead, after the
    // signature was made.
    const lists = {
      old: crl(-3 * DAY, 9 * DAY),
      revoked: crl(-DAY, 9 * DAY, -2 * DAY),
      later: crl(0, 9 * DAY, 3600_000),
    };
    const withLists = (...crls: Uint8Array[]) => writeDss(file, { certs: [], crls, ocsps: [] });
    const root = { state: "unknown" };
    // A list from before the signature can't settle the question, so the state is "unknown", yet
    // this doesn't cost the badge.
    expect(await checkOf(await withLists(lists.old))).toMatchObject([{ badge: "valid", revocation: root }]);
    // The newer list outweighs the older one, and its revocation came two days before the
    // signature.
    expect(await checkOf(await withLists(lists.old, lists.revoked))).toMatchObject([
      { badge: "invalid", revocation: { state: "revoked", revokedAt: now - 2 * DAY } },
    ]);
    // Revoked since: without a time stamp nothing proves that the signature is older.
    expect(await checkOf(await withLists(lists.old, lists.later))).toMatchObject([
      { badge: "unknown", revocation: { state: "unknown", isRevokedSince: true } },
    ]);
  });

  test("a time stamp counts when its authority is trusted", async () => {
    const file = await signFile(contract(), (bytes) => signAs("rsa", bytes, { timestamp: stamped }));
    // The revocation is dated an hour from now, as in the list that led to "unknown" above. Here
    // the time stamp shows that the signature came first, so the badge is "valid".
    const bytes = await writeDss(file.bytes(), { certs: [], crls: [crl(0, 9 * DAY, 3600_000)], ocsps: [] });
    expect(await checkOf(bytes)).toMatchObject([
      { badge: "valid", signingTimeSource: "timestamp", isTimeTrusted: true },
    ]);
    // Trusting the signer directly leaves the time stamp's authority without a trusted root. The
    // token itself still verifies, but its time can't be relied on.
    const onlyAda = new TrustStore();
    onlyAda.add(certificateOf("rsa"));
    expect(await checkOf(bytes, { trust: onlyAda })).toMatchObject([
      { isTimeTrusted: false, timestamp: { valid: true } },
    ]);
  });

  test("a signature over the digest of the file counts for that file only", async () => {
    openssl.person("rsa").person("office");
    const file = await signFile(contract(kind("adbe.pkcs7.sha1")), async (bytes) => {
      // What gets signed is the 20-byte digest, not the file. `-nodetach` keeps it inside the
      // message, where the reader looks for it, and `-binary` stops OpenSSL from converting line
      // ends in it.
      openssl.write("digest", await digest("SHA-1", bytes));
      const people = ["-signer", "rsa.pem", "-inkey", "rsa.key", "-certfile", "office.pem"];
      return openssl.run("cms", "-sign", "-binary", "-nodetach", "-in", "digest", ...people, "-outform", "DER");
    });
    expect(await checkOf(file)).toMatchObject([{ badge: "valid", digest: "weak" }]);
    // The message still verifies, since the digest inside it is untouched; it fails because that
    // digest isn't the one of the changed file.
    expect(await checkOf(replace("9 9 re", "8 9 re")(file))).toMatchObject([{ badge: "invalid", digest: "invalid" }]);
  });

  test("a document time stamp is a signature of its own", async () => {
    // The contents are the time stamp token itself, made over the signed bytes, so the authority
    // takes the signer's place in the result.
    const file = await signFile(contract(kind("ETSI.RFC3161")), stamped);
    const [check] = await checkOf(file);
    expect(check).toMatchObject({ kind: "timestamp", badge: "valid", signer: "Lane Clock", isTimeTrusted: true });
    expect(await checkOf(replace("9 9 re", "8 9 re")(file))).toMatchObject([{ badge: "invalid", digest: "invalid" }]);
  });

  test("servers are asked when that is allowed, also after an old answer in the file", async () => {
    const file = (await signed()).bytes();
    const bytes = await writeDss(file, { certs: [], crls: [crl(-3 * DAY, 9 * DAY)], ocsps: [] });
    // The fetch function reads this variable on each call, so the server's answer can change
    // between the two checks.
    let revoked: { rsa?: number } = {};
    // Only OCSP requests that have a body are answered. Anything else gets null, so the result
    // must come from OCSP.
    const fetchRevocation = async ({ kind: asked, body }: { kind: string; body?: Uint8Array }) =>
      asked === "ocsp" && body ? openssl.ocsp(body, revoked) : null;
    expect(await checkOf(bytes, { fetchRevocation })).toMatchObject([{ badge: "valid" }]);
    revoked = { rsa: now - DAY };
    // The list in the file names nobody, so only the online answer can bring the revocation. It is
    // dated a day before the signature, hence "invalid".
    expect(await checkOf(bytes, { fetchRevocation })).toMatchObject([
      { badge: "invalid", revocation: { state: "revoked", source: "online", method: "ocsp" } },
    ]);
  });
});

/**
 * A program that isn't installed doesn't make `spawnSync` throw: its status is null, and the test
 * below is skipped.
 */
const hasPdfsig = spawnSync("pdfsig", ["-v"]).status === 0;

test.skipIf(!hasPdfsig || !hasOpenssl)("pdfsig agrees about what is intact", async () => {
  const openssl = new Openssl();
  const verdict = (file: TestFile) => {
    // Latin-1 writes one byte per character, so the offsets and byte ranges in the text stay right
    // on disk.
    openssl.write("file.pdf", latin1Bytes(file.text));
    // `-nocert` leaves out the certificate check, for which pdfsig would need the test root. The
    // comparison is therefore about intact bytes only.
    const { stdout } = spawnSync("pdfsig", ["-nocert", "file.pdf"], { cwd: openssl.folder });
    return /Signature Validation: (.*)/.exec(String(stdout))?.[1];
  };
  const file = await signed();
  expect(verdict(file)).toBe("Signature is Valid.");
  expect(verdict(replace("9 9 re", "8 9 re")(file))).toBe("Digest Mismatch.");
  openssl.close();
});

// The zone is subtracted to reach UTC: 12:00 at +02'00' is 10:00, and 12:00 at -0130 is 13:30. The
// prefix and the apostrophes may be missing, and "2024" alone means the start of 1 January.
test.each([
  ["D:20240102", Date.UTC(2024, 0, 2)],
  ["D:20240102120000+02'00'", Date.UTC(2024, 0, 2, 10)],
  ["20240102120000-0130", Date.UTC(2024, 0, 2, 13, 30)],
  ["2024", Date.UTC(2024, 0)],
  ["yesterday", null],
  [null, null],
])("the date %s", (text, time) => {
  expect(readSigningDate(text)).toBe(time);
});
