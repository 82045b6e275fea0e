/*
 * Fills in, designs and signs small forms made in memory, then checks the bytes both with the
 * project's own readers and with qpdf, pdftotext and mutool, which must be installed. Those
 * programs get the bytes through one file in a temporary folder, which each question overwrites
 * and which is removed after the last test. Most tests share a form with fields of several kinds,
 * or a plain page without any. The recurring concern is that stored values, drawn pictures and
 * earlier revisions agree after a change.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { preflight } from "@quorvel/editing/pages/files/document-facts/preflight";
import { toPdfA } from "@quorvel/editing/pages/standards/pdfA";
import {
  loadPdfAsIs,
  PDFDict,
  PDFName,
  type PDFObject,
  savePdfAsIs,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterAll, expect, test } from "vitest";
import { PAGE_ASSETS } from "../../../../../scripts/pageAssets.mjs";
import { TrustStore } from "../../digital/certificates/trustStore";
import { signPdf } from "../../digital/signing/core/signPdf";
import { authorityFile, certificateOf } from "../../digital/test-files/authority";
import { checkAsDrawn } from "../../digital/test-files/checkAsDrawn";
import { contract } from "../../digital/test-files/signedFiles";
import { writeAsRevision } from "../../digital/verification/seals-and-findings/writeAsRevision";
import type { DrawnKind, FormDesign } from "../model/formDesign";
import { testForm } from "../testForm";
import { DesignedFile, designForm } from "./designFields";
import { decodedText, fileFields, inherited } from "./fileFields";
import { fillFields } from "./fillFields";
import { ShownTexts } from "./shownText";

const folder = mkdtempSync(join(tmpdir(), "fields-"));
afterAll(() => rmSync(folder, { recursive: true }));

/** What another program says of a file. */
function ask(bytes: Uint8Array, program: string, ...options: readonly string[]): string {
  writeFileSync(join(folder, "form.pdf"), bytes);
  return spawnSync(program, options, { cwd: folder, encoding: "utf8" }).stdout;
}

/**
 * The trade field pairs a stored value with a shown text, "m" with "Mechanical", while the sheets
 * have a single text for both. The name starts with an old answer that has to be replaced.
 */
const FORM = testForm({
  name: { entries: "/FT /Tx /V (Old)" },
  notes: { entries: `/FT /Tx /Ff ${1 << 12}` },
  code: { entries: `/FT /Tx /Ff ${1 << 24} /MaxLen 6` },
  secret: { entries: `/FT /Tx /Ff ${1 << 13}` },
  agreed: { entries: "/FT /Btn" },
  trade: { entries: `/FT /Ch /Ff ${1 << 17} /Opt [[(e) (Electrical)] [(m) (Mechanical)]]` },
  sheets: { entries: `/FT /Ch /Ff ${1 << 21} /Opt [(A1) (A2) (A3)]` },
});

/**
 * The value is what the file stores and the display is what it shows. They differ only where a
 * test passes both, and an array is shown joined by commas.
 */
const typed = (value: string | readonly string[], display = String(value)) => ({ value, display });

test("other programs read and show what was filled in, and the file before it stays as it was", async () => {
  const { bytes, missing } = await fillFields(
    FORM,
    new Map([
      ["name", typed("1234.5", "€1,234.50")],
      ["notes", typed("first (line)\nsecond \\ line")],
      ["code", typed("Off")],
      ["secret", typed("hunter2")],
      ["agreed", typed("Yes")],
      ["trade", typed("m")],
      ["sheets", typed(["A1", "A3"])],
      ["gone", typed("nowhere")],
    ]),
  );
  // A name that the form doesn't have is reported and doesn't stop the others from being filled
  // in.
  expect(missing).toEqual(["gone"]);
  // The old file must be an unchanged beginning of the new one, so changes may only be added
  // behind it.
  expect(bytes.subarray(0, FORM.length)).toEqual(FORM);
  expect(ask(bytes, "qpdf", "--check", "form.pdf")).toContain("No syntax or stream encoding errors");
  const shown = ask(bytes, "pdftotext", "-layout", "form.pdf", "-").replace(/\s+/g, " ");
  // The letters of the code come out apart because each stands in a cell of its own. The secret
  // must not appear at all, and the name shows its display text instead of the stored 1234.5.
  expect(shown.trim()).toBe("€1,234.50 first (line) second \\ line O f f Mechanical A1");

  const document = await loadPdfAsIs(bytes);
  const values = Array.from(fileFields(document), ([name, [field]]) => {
    // A button's value is a name object, for which decodedText gives null, and so it is compared
    // by its written form, "/Yes".
    const value = inherited(document, field, "V");
    return [name, decodedText(value) ?? String(value)];
  });
  // The secret is left without a value in the file, and String makes "undefined" of that.
  expect(Object.fromEntries(values)).toEqual({
    name: "1234.5",
    notes: "first (line)\nsecond \\ line",
    code: "Off",
    secret: "undefined",
    agreed: "/Yes",
    trade: "m",
    sheets: "[ <FEFF00410031> <FEFF00410033> ]",
  });
});

test("fields whose pictures show former answers get new ones, whoever wrote the values", async () => {
  const answers = {
    ...{ name: typed("Ada"), trade: typed("m"), code: typed("AB12"), agreed: typed("Yes") },
    sheets: typed(["A1"]),
  };
  const { bytes: first } = await fillFields(FORM, new Map(Object.entries(answers)));
  const document = await loadPdfAsIs(first);
  // Changes a value and leaves the drawn picture alone, as a program would that stores answers
  // without redrawing them.
  const set = (name: string, key: string, value: PDFObject) =>
    fileFields(document).get(name)?.[0]?.dict.set(PDFName.of(key), value);
  set("name", "V", textString("Grace"));
  set("trade", "V", textString("e"));
  set("agreed", "V", PDFName.of("Off"));
  set("sheets", "V", textString("A3"));
  const other = await savePdfAsIs(document);
  const others = { name: typed("Grace"), trade: typed("e"), agreed: typed("Off"), sheets: typed(["A3"]) };
  // Later entries win, so this is what the file holds now: the four changed answers, and the code
  // as it was first filled in.
  const held = new Map(Object.entries({ ...answers, ...others }));
  // Nothing new is filled in. The held answers alone tell which pictures are out of date.
  const { bytes } = await fillFields(other, new Map(), { held });
  expect(ask(bytes, "pdftotext", "-layout", "form.pdf", "-").replace(/\s+/g, " ").trim()).toBe(
    "Grace A B 1 2 Electrical A3",
  );
  const changed = await loadPdfAsIs(bytes);
  const mended = fileFields(changed);
  const [sheets] = mended.get("sheets")!;
  // The text alone can't prove the choice, since a list may draw options that aren't chosen, so
  // the marked row is checked too.
  expect(new ShownTexts(changed).markedIn(sheets.widgets[0])).toEqual(["A3"]);
  // The state that a check box shows is an entry apart from its value, and has to follow it.
  expect(String(mended.get("agreed")?.[0]?.dict.get(PDFName.of("AS")))).toBe("/Off");
  // The comparison is by identity: with all pictures up to date the very same array comes back,
  // and no revision is added.
  expect((await fillFields(bytes, new Map(), { held })).bytes).toBe(bytes);

  // Some programs draw all choices as one text, and mark none.
  const { context } = changed;
  // The picture contains the right text, A3, beside the other two, so a search for the words alone
  // would take it for up to date.
  const oneText = context.stream("BT /Helv 12 Tf (A1\nA2\nA3) Tj ET", { Subtype: "Form", BBox: [0, 0, 200, 24] });
  sheets.dict.set(PDFName.of("AP"), context.obj({ N: context.register(oneText) }));
  const redrawn = await loadPdfAsIs((await fillFields(await savePdfAsIs(changed), new Map(), { held })).bytes);
  expect(new ShownTexts(redrawn).markedIn(fileFields(redrawn).get("sheets")![0].widgets[0])).toEqual(["A3"]);
});

test("a field that several places of a damaged form have is filled in everywhere", async () => {
  // The space after the bracket keeps both strings at 10 characters. Otherwise all that follows
  // would move, and the offsets in the cross-reference table would be wrong.
  const twice = new TextDecoder("latin1").decode(FORM).replace("/T (notes)", "/T (name) ");
  const { bytes } = await fillFields(
    Uint8Array.from(twice, (letter) => letter.charCodeAt(0)),
    new Map([["name", typed("both")]]),
  );
  // One match for each of the two fields that now share the name.
  expect(ask(bytes, "pdftotext", "form.pdf", "-").match(/both/g)).toHaveLength(2);
});

test("a certified form that is filled in stays certified", async () => {
  const signer = {
    certificate: certificateOf("rsa"),
    chain: [certificateOf("office")],
    privateKey: authorityFile("rsa.key"),
  };
  // A signature field that nobody has signed, put into the contract before it is certified.
  const free = "<< /Type /Annot /Subtype /Widget /FT /Sig /T (owner) /P 3 0 R /Rect [10 10 60 40] >>";
  const certified = await signPdf(contract({ 7: free, 8: "null" }).bytes(), { ...signer, certify: 2 });
  const first = await fillFields(certified.bytes, new Map([["price", typed("250")]]));
  const saved = await writeAsRevision(certified.bytes, first.bytes);
  // Starts from the certified bytes again and not from the saved ones. The second save therefore
  // gets a file that already has a revision, and answers that were worked out without it.
  const again = await fillFields(certified.bytes, new Map([["price", typed("Łódź Ω")]]));
  const savedAgain = await writeAsRevision(saved.bytes, again.bytes);
  const trust = new TrustStore();
  // The office certificate is the only one trusted here, and the signer passes it along as the
  // chain.
  trust.add(certificateOf("office"));
  // The first save must hold as well as the second, each with its one signature valid and the
  // changes allowed.
  for (const { bytes } of [saved, savedAgain]) {
    const { signatures } = await checkAsDrawn(bytes, { trust });
    expect(signatures.map(({ badge, permission }) => [badge, permission.status])).toEqual([["valid", "allowed"]]);
  }
});

// Each row has the old name, the new one, the script before and a part of the script after. They
// cover names in an array, a quote that must be escaped, a list inside one string, and a plain
// word that must stay.
test.each([
  ["Area", "Floor", 'AFSimple_Calculate("SUM", new Array ("Area", "Rate"));', '("SUM", new Array ("Floor", "Rate"));'],
  ["Area", '5" pipe', 'event.value = getField("Area").value', 'getField("5\\" pipe").value'],
  ["site.Area", "site.Floor", "AFSimple_Calculate('SUM', 'Rate, site.Area')", "'Rate, site.Floor'"],
  // A word that a value is compared with is no field.
  [
    "Area",
    "Floor",
    'if (getField("Area").value == "Area") event.value = "Area"',
    '("Floor").value == "Area") event.value = "Area"',
  ],
])("totals go on with %s renamed to %s", async (name, newName, calculate, expected) => {
  const bytes = testForm({ [name]: { entries: "/FT /Tx" }, Total: { entries: "/FT /Tx", calculate } });
  const renamed = await designForm(bytes, (designer) => designer.change(name, { name: newName }));
  const [total] = fileFields(await loadPdfAsIs(renamed)).get("Total")!;
  // The script sits two dictionaries deep, and a missing step on the way fails the test at once.
  const script = total.dict.lookup(PDFName.of("AA"), PDFDict).lookup(PDFName.of("C"), PDFDict).get(PDFName.of("JS"));
  expect(decodedText(script)).toContain(expected);
});

// This file has a cross-reference stream, which is a numbered object itself and so uses up a
// number with each revision.
test("each change of a form finds numbers for its objects that no part of the file has", async () => {
  const rows = [1, 2, 3].map((number) => [number, 1, 0, 0] as const);
  const file = new TestFile()
    .object(1, "<< /Type /Catalog /Pages 2 0 R >>")
    .object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
    .object(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 400 400] >>");
  // The stream is written next, so the present length is its own offset. It needs that for the
  // entry about itself, object 4.
  const start = file.text.length;
  const offsets = rows.map(([number, type]) => [number, type, file.offsets.get(number)!, 0] as const);
  const plain = file
    .crossReferences(4, [...offsets, [4, 1, start, 0]], "/Size 5 /Root 1 0 R")
    .end(start)
    .bytes();
  const designed = await DesignedFile.open(plain, null);
  for (const name of ["one", "two", "three"]) {
    const rect = { x1: 0, y1: 0, x2: 90, y2: 20 };
    // Awaited one by one, since each change has to build on the bytes that the one before it left.
    await designed.change((design) => design.add({ kind: "text", name, page: 0, rect }));
  }
  const text = new TextDecoder("latin1").decode(designed.bytes);
  const tables = [...text.matchAll(/(\d+) 0 obj\s*<<[^>]*\/XRef/g)].map(([, number]) => number);
  // One table from the start and one for each of the three changes.
  expect(tables).toHaveLength(4);
  // A number found twice would mean that a later object had replaced a table. The word boundary
  // keeps a search for 4 from finding 14.
  for (const table of tables) expect(text.match(new RegExp(`\\b${table} 0 obj`, "g"))).toHaveLength(1);
});

test("the copy of a total is among the fields that other programs work out", async () => {
  const form = testForm({ sum: { entries: "/FT /Tx", calculate: "…" } });
  const copy = { name: "sum 1", rect: { x1: 0, y1: 0, x2: 90, y2: 20 } };
  const changed = await designForm(form, (design) => design.duplicate(new Map([["sum", copy]])));
  const { catalog } = await loadPdfAsIs(changed);
  const { owner } = fileFields(await loadPdfAsIs(changed)).get("sum 1")![0];
  // The reference is compared as text, because the two sides come from files that were loaded
  // separately.
  expect(catalog.lookup(PDFName.of("AcroForm"), PDFDict).lookup(PDFName.of("CO"))?.toString()).toContain(`${owner}`);
});

test("choices keep the values that stand for them when others join them", async () => {
  // Oak is stored as "o" and is chosen, by value and by index 0. The change puts Elm in front of
  // it and drops Ash.
  const form = testForm({ wood: { entries: "/FT /Ch /Ff 131072 /V (o) /I [0] /Opt [[(o) (Oak)] [(a) (Ash)]]" } });
  const changed = await designForm(form, (design) => design.change("wood", { options: ["Elm", "Oak"] }));
  const [wood] = fileFields(await loadPdfAsIs(changed)).get("wood")!;
  // Oak must keep its pair, or the stored answer "o" would no longer stand for any option. Elm is
  // new and has one text for both.
  expect(wood.dict.get(PDFName.of("Opt"))?.toString()).toMatch(/^\[ <\w+> \[ \(o\) \(Oak\) \] \]$/);
  // Index 0 would now point at Elm, so the entry has to go.
  expect(wood.dict.has(PDFName.of("I"))).toBe(false);
});

/**
 * A single empty page without a form, so that adding the first field has to create one.
 */
const PLAIN = new TestFile()
  .object(1, "<< /Type /Catalog /Pages 2 0 R >>")
  .object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
  .object(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 400 400] >>")
  .table([1, 2, 3], "/Size 4 /Root 1 0 R")
  .bytes();

test("a file for keeping stays one with fields and answers, whoever fills them in", async () => {
  // Reads the fonts from disk, by the same short file names that the code asks for.
  const loadFont = async (file: string) => new Uint8Array(readFileSync(PAGE_ASSETS.get(`fonts/pdf/${file}`)!));
  const { bytes: kept } = await toPdfA(PLAIN, { part: "2b" });
  const rect = { x1: 50, y1: 50, x2: 250, y2: 90 };
  const add = (design: FormDesign) => {
    for (const kind of ["text", "list"] as const) design.add({ kind, name: kind, page: 0, rect });
  };
  // The loader is passed here and again when filling in, as both steps draw text and an archive
  // file has to contain its fonts.
  const form = await designForm(kept, add, loadFont);
  const { bytes } = await fillFields(form, new Map([["text", typed("Ada")]]), { loadFont });
  // Comparing the failed rules with an empty list makes a failure print which ones they are.
  expect((await preflight(bytes, "2b")).rules.filter(({ pass }) => !pass)).toEqual([]);
  expect(ask(bytes, "pdftotext", "form.pdf", "-")).toContain("Ada");
  let ready: PDFDict = (await loadPdfAsIs(bytes)).catalog;
  // Goes down to the font that other programs draw answers with. Each step must be a dictionary,
  // or the lookup fails.
  for (const key of ["AcroForm", "DR", "Font", "Helv"]) ready = ready.lookup(PDFName.of(key), PDFDict);
  // The form's own font must be described in the file too, not just the fonts of the pictures
  // drawn here.
  expect(ready.has(PDFName.of("FontDescriptor"))).toBe(true);
});

test("fields of every kind are drawn, changed, copied and deleted, for other programs too", async () => {
  // The order matters: it sets the row of each field on the page and the order of names expected
  // further down.
  const kinds: Readonly<Record<string, DrawnKind>> = {
    ...{ "Text 2": "text", "Check box 1": "checkbox", "Choice 1": "radio", "Dropdown 1": "dropdown" },
    ...{ "List 1": "list", "Signature 1": "signature", "Text 3": "text" },
  };
  // Each box is 24 high and 50 below the one before, so row 0 spans 360 to 384 and row 6 spans 60
  // to 84.
  const box = (row: number) => ({ x1: 50, y1: 360 - 50 * row, x2: 250, y2: 384 - 50 * row });
  const drawn = await designForm(PLAIN, (designer) => {
    for (const [row, [name, kind]] of Object.entries(kinds).entries()) {
      designer.add({ kind, name, page: 0, rect: box(row) });
    }
  });
  const changed = await designForm(drawn, (designer) => {
    // A radio button with a name that is taken joins that field as a second button, unlike other
    // kinds, and is later chosen by the value "2".
    designer.add({ kind: "radio", name: "Choice 1", page: 0, rect: box(0) });
    designer.change("Text 2", { name: "Client", flags: { required: true } });
    designer.change("Dropdown 1", { options: ["Łódź", "Oslo"] });
    designer.change("List 1", { options: ["Steel", "Oak"] });
    designer.duplicate(new Map([["Dropdown 1", { name: "Dropdown 2", rect: box(5) }]]));
    designer.remove(["Text 3"]);
    // Renaming to the name of another field must throw. The error is caught inside the callback,
    // so the changes before it are still written.
    expect(() => designer.change("Check box 1", { name: "Signature 1" })).toThrow("There is a field");
  });
  const { rules } = await preflight(changed, "2b", { fonts: { regular: new Uint8Array(1) } });
  // Rules that fail but can be fixed are let through, and only those that can't be would keep the
  // file from becoming an archive.
  expect(rules.filter(({ pass, fixable }) => !pass && !fixable)).toEqual([]); // it can be kept as an archive
  const names = [...fileFields(await loadPdfAsIs(changed)).keys()];
  // A renamed field keeps its place, the copy comes last and the removed one is gone. Choice 1
  // stands here once, though it has two buttons.
  expect(names).toEqual(["Client", "Check box 1", "Choice 1", "Dropdown 1", "List 1", "Signature 1", "Dropdown 2"]);
  const values = { Client: "Ada", "Check box 1": "Yes", "Choice 1": "2", "Dropdown 1": "Łódź" };
  const filled = await fillFields(
    changed,
    new Map(Object.entries(values).map(([name, value]) => [name, typed(value)])),
  );
  expect(filled.missing).toEqual([]);
  expect(ask(filled.bytes, "qpdf", "--check", "form.pdf")).toContain("No syntax or stream encoding errors");
  // A second program reads the pictures. Steel has to show although nothing was chosen in the
  // list.
  const shown = ask(filled.bytes, "mutool", "draw", "-F", "txt", "form.pdf");
  for (const text of ["Ada", "Steel"]) expect(shown).toContain(text);
  const fields = JSON.parse(ask(filled.bytes, "qpdf", "--json", "--json-key=acroform", "form.pdf")).acroform.fields;
  const told = fields.map((field: Record<string, unknown>) => [field.fullname, field.fieldtype, field.value]);
  // qpdf has a row for each widget, so Choice 1 appears twice with the same value. It writes text
  // with "u:" in front and names with a slash, and the unsigned signature is null.
  expect(told).toEqual([
    ["Client", "/Tx", "u:Ada"],
    ["Check box 1", "/Btn", "/Yes"],
    ["Choice 1", "/Btn", "/2"],
    ["Dropdown 1", "/Ch", "u:Łódź"],
    ["List 1", "/Ch", "u:"],
    ["Signature 1", "/Sig", null],
    ["Choice 1", "/Btn", "/2"],
    ["Dropdown 2", "/Ch", "u:"],
  ]);
});
