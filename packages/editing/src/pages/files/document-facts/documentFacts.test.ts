/*
 * Runs the reading of facts and the PDF/A check on small files that are built as text. The cases
 * for the check start from one file that breaks no rule and replace single objects or catalog
 * entries in it. They then compare the whole set of broken rules, so a rule that fires without
 * cause fails a test just as one that stays silent does. Objects refer to each other by fixed
 * numbers, which the cases have to respect.
 */
import { describe, expect, test } from "vitest";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../testPdfs";
import type { PdfAPart } from "./checkReport";
import { hasSignature, readDocumentFacts } from "./documentFacts";
import { preflight } from "./preflight";

/**
 * Object 9 is the empty stream of the sound file. That is enough to count as embedded, and no
 * letters are compared with it because the page's content is empty.
 */
const FONT_FILE = "/FontDescriptor << /FontFile2 9 0 R >>";

// Objects 3 and 4 are the pages. The label range starts at page 0 with the prefix "A-" and decimal
// numbers, which gives "A-1" and "A-2"; the outline's target, object 4, comes out as page 1
// because pages count from 0.
test("all that the panels show is read at once", async () => {
  const bytes = testPdf(
    {
      3: testPage("/Rotate 90"),
      4: testPage("", "0 0 50 60"),
      5: "<< /Title (Plan) /Dest [4 0 R /Fit] /Parent 6 0 R >>",
    },
    "/PageLabels << /Nums [0 << /P (A-) /S /D >>] >> /Outlines << /First 5 0 R /Last 5 0 R /Count 1 >>",
  );
  expect(await readDocumentFacts(bytes)).toMatchObject({
    pages: [
      { width: 100, height: 200, rotation: 90 },
      { width: 50, height: 60 },
    ],
    labels: ["A-1", "A-2"],
    labelRanges: [{ start: 0, prefix: "A-" }],
    outline: [{ title: "Plan", dest: { page: 1 } }],
    attachments: { embedded: [], onPages: [] },
    portfolio: null,
  });
});

test("a form that was once signed counts as signed", async () => {
  // An entry /SigFlags is enough by itself: no signature object stands in this file.
  const signed = async (form: string) =>
    hasSignature(await loadPdf(testPdf({ 3: testPage() }, `/AcroForm << ${form} >>`)));
  expect([await signed("/SigFlags 3"), await signed("/Fields []")]).toEqual([true, false]);
});

describe("the check of files that are kept", () => {
  /** What breaks each rule. */
  async function broken(bytes: Uint8Array, part: PdfAPart = "2b") {
    const { rules, pass } = await preflight(bytes, part);
    // Checked on each call, so every case below also proves that the overall result agrees with
    // the single rules.
    expect(pass).toBe(rules.every((rule) => rule.pass));
    // Keyed by rule id, with the passing rules left out: a file without faults gives {}. Ids can't
    // collide, since the report keeps one "attachments" rule for the part asked for.
    return Object.fromEntries(rules.filter((rule) => !rule.pass).map(({ id, objects }) => [id, objects]));
  }

  // The part stands as an element and the conformance as an attribute, so both ways of writing a
  // claim are read here.
  const claim = (part: string) =>
    testStream(`<pdfaid:part>${part}</pdfaid:part><x pdfaid:conformance="b"/>`, "/Type /Metadata");
  // Objects 7 and 8 are the profiles in the sound file, with /N 3 and /N 4.
  const intent = (colours: number) => `<< /S /GTS_PDFA1 /DestOutputProfile ${colours === 4 ? 8 : 7} 0 R >>`;
  // The given objects are spread last and so replace the defaults of the same number. Numbers 5
  // and 10 to 12 are referred to by the page but exist only when a case supplies them; from 13 on
  // nothing refers to an object unless the case does, which shows that the check walks all objects
  // and not just those in use.
  const sound = (objects: Readonly<Record<number, string>>, { entries = "", part = "2", intents = intent(3) } = {}) =>
    testPdf(
      {
        3: testPage("/Contents 4 0 R /Resources 5 0 R /Annots [10 0 R 11 0 R 12 0 R]"),
        4: testStream(""),
        6: claim(part),
        7: testStream("", "/N 3"),
        8: testStream("", "/N 4"),
        9: testStream(""),
        ...objects,
      },
      `/Metadata 6 0 R /OutputIntents [${intents}] ${entries}`,
      "/ID [<01> <02>]",
    );
  // Passes as it stands: /F 4 lets it print, and object 9 serves as its appearance. Cases break it
  // by adding entries or by replacing a piece of this text.
  const markup = (entries: string) =>
    `<< /Type /Annot /Subtype /Square /Rect [0 0 9 9] /F 4 /AP << /N 9 0 R >> ${entries} >>`;

  test("a sound file passes", async () => {
    // Holds the exceptions: a popup needs no flags, a link no appearance, and an ink markup none
    // either when its rectangle has no extent. A named action such as /NextPage is allowed, and so
    // is /TR in a soft mask.
    const objects = {
      5: `<< /Font << /F << /Type /Font /Subtype /TrueType ${FONT_FILE} >> >> /Properties << /AA << /Type /OCG >> >> >>`,
      10: "<< /Type /Annot /Subtype /Popup /Rect [0 0 9 9] >>",
      11: "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /F 4 /A << /S /Named /N /NextPage >> >>",
      12: "<< /Type /Annot /Subtype /Ink /Rect [5 5 5 5] /F 4 >>",
      // Kept ready for typing, and drawn by nobody.
      13: "<< /Font << /Helv << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>",
      14: "<< /S /Luminosity /G 9 0 R /TR << /FunctionType 2 >> >>",
    };
    expect(await broken(sound(objects, { entries: "/AcroForm << /DR 13 0 R >>" }))).toEqual({});
  });

  // Columns are the rule, the one object it must name, the objects to replace and the options for
  // the rest of the file. Object 13 mostly stands alone, so it is named by its number.
  test.each<[string, string, Parameters<typeof sound>[0], Parameters<typeof sound>[1]?]>([
    ["metadata", "catalog", {}, { part: "3" }],
    ["output-intent", "catalog", {}, { intents: "" }],
    ["fonts", "Arial", { 5: "<< /Font << /F << /Subtype /TrueType /BaseFont /Arial >> >> >>" }],
    ["actions", "document JavaScript", {}, { entries: "/Names << /JavaScript << >> >>" }],
    ["actions", "13 0 R", { 13: "<< /S /Launch >>" }],
    ["actions", "10 0 R", { 10: markup("/AA << /E << /S /URI >> >>") }],
    ["annot-types", "10 0 R", { 10: markup("").replace("Square", "Movie") }],
    ["annot-flags", "10 0 R", { 10: markup("").replace("/F 4", "/F 6") }],
    ["annot-appearance", "10 0 R", { 10: markup("").replace("/AP", "/X") }],
    ["attachments", "13 0 R", { 13: "<< /EF << /F 9 0 R >> >>" }],
    ["forms", "AcroForm /XFA", {}, { entries: "/AcroForm << /XFA [] >>" }],
    ["images", "13 0 R", { 13: testStream("", "/Subtype /Image /Interpolate true") }],
    ["streams", "13 0 R", { 13: testStream("", "/Filter /LZWDecode") }],
    ["transfer", "13 0 R", { 13: "<< /TR2 /Identity >>" }],
    ["layers", "default configuration", {}, { entries: "/OCProperties << /OCGs [] /D << >> >>" }],
    ["colour", "page 1", { 4: testStream("0 0 0 1 k") }],
    ["colour", "13 0 R", { 13: testStream("0 0 0 1 K", "/Subtype /Form /BBox [0 0 1 1]") }],
    ["colour", "13 0 R", { 13: testStream("", "/Subtype /Image /ColorSpace /DeviceCMYK") }],
    ["colour", "colour space S", { 5: "<< /ColorSpace << /S [/Separation /Red /DeviceCMYK 9 0 R] >> >>" }],
  ])("%s: %s", async (rule, object, objects, options) => {
    expect(await broken(sound(objects, options))).toEqual({ [rule]: [object] });
  });

  test("content that can't be read passes no rule", async () => {
    const unread = ["page 1 (not read)"];
    // The bytes are no picture that could be decoded to content. Three checks read content, and
    // each of them has to report the page instead of passing it unseen.
    const file = sound({ 4: testStream("junk", "/Filter /DCTDecode") });
    expect(await broken(file)).toEqual({ colour: unread, "font-letters": unread, images: unread });
  });

  test("inks are allowed in a file that is meant for them", async () => {
    // The last intent counts, so /N 3 followed by /N 4 allows inks.
    expect(await broken(sound({ 4: testStream("0 0 0 1 k") }, { intents: intent(3) + intent(4) }))).toEqual({});
    // An inline picture lies within the content and is no object, which is why the page is named.
    // With an intent for inks the colour check is skipped, but not this one.
    const smoothed = testStream("BI /W 1 /H 1 /BPC 8 /CS /G /I true ID a EI");
    expect(await broken(sound({ 4: smoothed }, { intents: intent(4) }))).toEqual({ images: ["page 1 (inline)"] });
  });

  test("at most ten objects are named", async () => {
    // Twelve pictures, numbered 20 to 31, break the same rule, and the last two are dropped.
    const images = Array.from({ length: 12 }, (_, at) => [20 + at, testStream("", "/Subtype /Image /OPI << >>")]);
    expect((await broken(sound(Object.fromEntries(images)))).images).toHaveLength(10);
  });

  test("an encrypted file has a report as well", async () => {
    const encrypted = testPdf({ 3: testPage(), 4: "<< /Filter /Standard /V 1 /R 2 /P -4 >>" }, "", "/Encrypt 4 0 R");
    // No other check runs on such a file, so encryption is the single rule that fails.
    expect(await broken(encrypted, "3b")).toEqual({ encryption: ["trailer /Encrypt"] });
  });
});

test("fonts can be mended when a face stands ready for each", async () => {
  const font = (name: string) => `/${name} << /Type /Font /Subtype /Type1 /BaseFont /${name} >>`;
  const judged = async (...names: string[]) => {
    const bytes = testPdf({ 3: testPage(`/Resources << /Font << ${names.map(font).join(" ")} >> >>`) });
    // One byte will do for a face, as the check asks whether a file is there and doesn't open it.
    const { rules } = await preflight(bytes, "2b", { fonts: { bold: new Uint8Array(1) } });
    const { fixable, objects } = rules.find(({ id }) => id === "fonts")!;
    return [fixable, ...objects];
  };
  expect(await judged("Helvetica-Bold")).toEqual([true, "Helvetica-Bold"]);
  // There is no face for the other two, and one gap makes the whole rule unfixable, though
  // Helvetica-Bold alone could be replaced.
  expect(await judged("Helvetica-Bold", "Helvetica", "Courier")).toEqual([
    false,
    "Helvetica-Bold",
    "Helvetica",
    "Courier",
  ]);
});
