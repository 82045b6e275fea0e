/*
 * Checks `sanitise` from end to end: small PDFs are written as text, sanitised, loaded again and
 * searched for words that must be gone or must stay. The words are looked for in the whole file
 * and not just on the page, because a removed text can live on in tags, resources or unused
 * objects. Categories that a test isn't about are switched off with `only`. Removal by place runs
 * only where a test hands over a `geometry`, either fixed numbers or the real remover.
 */
import { deflateSync } from "node:zlib";
import { PDFName, PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { removeHiddenContent } from "../../../content/clean-up/hiddenContent";
import { decodedStreamBytes, pageContentStreams } from "../../content/streams/storedStreams";
import { pictureFileIn } from "../../content/streams/streamBytes";
import { contentText } from "../../content/streams/streamTokens";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { SANITISE_CATEGORIES, type SanitiseOptions, sanitise } from "./sanitise";

/**
 * Has something for each category except layers and the two that go by place. Words such as
 * `clip`, `joined` and `typed` differ from object to object, so a leftover tells where it came
 * from.
 */
const FULL = testPdf(
  {
    3: testPage("/Contents 4 0 R /Annots [5 0 R 6 0 R 7 0 R 8 0 R 9 0 R] /Metadata 10 0 R /Thumb 16 0 R"),
    4: testStream("BT 3 Tr (unseen) Tj 0 Tr (seen) ' ET"),
    5: "<< /Subtype /Text /Rect [0 0 9 9] /Contents (a note) /Popup 6 0 R >>",
    6: "<< /Subtype /Popup /Rect [0 0 9 9] /Parent 5 0 R >>",
    7: "<< /Subtype /FileAttachment /Rect [0 0 9 9] /FS << /F (clip.txt) >> >>",
    8: "<< /Subtype /Link /Rect [0 0 9 9] /A << /S /URI /URI (http://web) >> >>",
    9: "<< /Subtype /Widget /FT /Tx /T (a field) /Rect [0 0 9 9] /AA << /K << /S /JavaScript /JS (typed) >> >> >>",
    10: testStream("<xmp/>", "/Type /Metadata"),
    11: "<< /Type /Filespec /F (joined.txt) /EF << /F 12 0 R >> >>",
    12: testStream("joined data"),
    13: "<< /Type /Outlines /First 14 0 R /Last 14 0 R /Count 1 >>",
    14: "<< /Title (a bookmark) /Parent 13 0 R /A << /S /URI /URI (http://web) /Next [<< /S /Launch /F (run) >>] >> >>",
    15: "<< /Author (someone) /Title (secret) >>",
    16: testStream("former look"),
  },
  "/URI << /Base (http://web) >> /AcroForm << /Fields [9 0 R] >> /Outlines 13 0 R /PageMode /UseOutlines /AF [11 0 R] " +
    "/Names << /EmbeddedFiles << /Names [(a) 11 0 R] >> /JavaScript << /Names [] >> >> /OpenAction [3 0 R /Fit] " +
    "/QuorvelXFDFOther (<annots><redact>a marked word</redact></annots><scales/>" +
    "<quorvel-columns>a margin</quorvel-columns>)",
  "/Info 15 0 R",
);

async function textOf(bytes: Uint8Array): Promise<string> {
  const document = await loadPdf(bytes);
  const texts = document.context.enumerateIndirectObjects().map(([, object]) => {
    // Packed content wouldn't show its words when the object is printed, so the decoded text is
    // added.
    const [stream] = pageContentStreams(document, object);
    return `${object}${stream ? contentText(decodedStreamBytes(stream, 9999)!) : ""}`;
  });
  // Info is printed separately, since the trailer may hold it directly. Once removed it prints as
  // `undefined`, which matches none of the words searched for.
  return `${texts.join("\n")}\n${document.context.lookup(document.context.trailerInfo.Info)}`;
}

/**
 * A category that isn't mentioned is on, so each has to be set to false by name. The options come
 * last to override that.
 */
const only = (options: SanitiseOptions) => ({
  ...Object.fromEntries(SANITISE_CATEGORIES.map((category) => [category, false])),
  ...options,
});

test("everything that is removed is counted and gone from the file", async () => {
  const { bytes, removed, unread, partial } = await sanitise(FULL);
  // Scripts are the `AA`, the name tree, which counts as one though it is empty, and the URI
  // actions of the link and the bookmark, which count here while both categories are on. `Launch`
  // goes uncounted with the bookmark's action. Metadata is the page's `Metadata` and two entries
  // of Info, as `Thumb` went earlier without being counted. The popup isn't counted beside its
  // note.
  expect(removed).toEqual({
    metadata: 3,
    layers: 0,
    markups: 2,
    attachments: 2,
    scripts: 4,
    forms: 1,
    bookmarks: 1,
    links: 1,
    hiddenText: 1,
    overlapping: 0,
    outsidePage: 0,
  });
  // Both are left out of the result when there is nothing to tell.
  expect([unread, partial]).toEqual([undefined, undefined]);
  expect(faultsOf(bytes)).toBe("");
  const text = await textOf(bytes);
  expect(text).toMatch(/\(seen\)/);
  // This one is an array, a mere destination. Only a dictionary is removed as an action.
  expect(text).toMatch(/\/OpenAction/);
  expect(text).toMatch(/<scales\/>/);
  expect(text).not.toMatch(
    /unseen|marked|margin|note|clip|joined|web|field|typed|xmp|bookmark|run|someone|secret|UseOutlines/,
  );
});

test("a comment that only the tags of the document still know goes as well", async () => {
  // The page has no `Annots`, so nothing but this `/Obj` leads to the comment. The section around
  // it must lose its `T` as well, since all that it stands for goes.
  const element = "<< /S /Annot /Alt (taken back, in words) /K << /Type /OBJR /Obj 4 0 R >> >>";
  const tags = `/StructTreeRoot << /K << /S /Sect /T (taken back, too) /K [${element}] >> >>`;
  const comment = "<< /Type /Annot /Subtype /Text /Rect [0 0 9 9] /Contents (taken back) >>";
  const { bytes } = await sanitise(testPdf({ 3: testPage(), 4: comment }, tags), only({ markups: true }));
  expect(await textOf(bytes)).not.toContain("taken back");

  // Each of these elements has the next one twice.
  const chain = Array.from({ length: 50 }, (_, index) => [
    index + 5,
    `<< /S /Sect /K [${index + 6} 0 R ${index + 6} 0 R] >>`,
  ]);
  // Two ways at each of 50 levels make 2 to the power of 50 paths down to object 55, so the walk
  // ends in time only if the result for each element is remembered. The deepest element is at
  // depth 51, below the limit of 64 at which words would be kept.
  const first = "<< /S /Sect /T (taken back) /K [5 0 R] >>";
  const hostile = testPdf(
    { 3: testPage(), 4: comment, ...Object.fromEntries(chain), 55: element },
    `/StructTreeRoot << /K ${first} >>`,
  );
  expect(await textOf((await sanitise(hostile, only({ markups: true }))).bytes)).not.toContain("taken back");
});

test("fonts that are called like what is removed stay", async () => {
  // Resource names are free to choose, so `AA` and `AF` must be judged by their values: a font is
  // neither a trigger nor a file.
  const fonts = "/AA 5 0 R /AF 5 0 R";
  const font = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>";
  const { bytes } = await sanitise(testPdf({ 3: testPage(`/Resources << /Font << ${fonts} >> >>`), 5: font }));
  expect(await textOf(bytes)).toMatch(/\/AA \d+ 0 R\s+\/AF \d+ 0 R/);
});

// Alone, a category can count differently than with the others. With attachments off the file
// attachment is a markup, which makes 3. Links are the annotation, the action that it still holds
// after leaving the page, and that of the bookmark. Scripts now take `Launch` out of the `Next`
// list, as the URI action around it stays. Metadata includes `Thumb`, since no earlier step took
// the thumbnails.
test.each([
  [{ markups: true }, { markups: 3 }, /clip|a note/],
  [{ attachments: true }, { attachments: 2 }, /clip|joined/],
  [{ scripts: true }, { scripts: 3 }, /typed|\(run\)/],
  [{ links: true }, { links: 3 }, /web/],
  [{ metadata: true }, { metadata: 4 }, /xmp|someone|former look/],
])("one category alone: %j", async (chosen, expected, gone) => {
  const { bytes, removed } = await sanitise(FULL, only(chosen));
  // Categories that are off have no count at all, not even 0.
  expect(removed).toEqual(expected);
  const text = await textOf(bytes);
  expect(text).not.toMatch(gone);
  expect(text).toMatch(/unseen/);
});

test("content is removed by its place with the function given, and what it left is told", async () => {
  // Called once for each page, and there is one, so the sums equal these numbers. A `left` above 0
  // is what makes the page partial. `covered` goes uncounted, because overlapping is off.
  const geometry = () => ({ outsideBox: 2, covered: 1, unread: 1, judged: 5, left: 4 });
  expect(await sanitise(FULL, only({ outsidePage: true, geometry }))).toMatchObject({
    removed: { outsidePage: 2 },
    unread: 1,
    partial: { pages: 1, judged: 5, left: 4 },
  });
});

test("no marks or tags repeat in words the texts that were taken out", async () => {
  const show = (mark: string, text: string) => `/Span ${mark} BDC (${text}) Tj EMC`;
  // A lies under the white box of 50 by 50 that is painted after it, B is in mode 3, and C stays.
  // Each has its own MCID, from 0 to 2.
  const content = [
    `BT /F 10 Tf 10 10 Td ${show("<< /MCID 0 /ActualText (covered) >>", "A")} ET 1 g 0 0 50 50 re f`,
    `BT /F 10 Tf 100 60 Td 3 Tr ${show("/Unseen", "B")} 0 Tr ${show("<< /MCID 2 /ActualText (shown) >>", "C")} ET`,
  ];
  // The mark of B has its words here, under a name, and not in the content.
  const resources =
    "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Courier >> >> " +
    "/Properties << /Unseen << /MCID 1 /ActualText (unseen) >> >>";
  const element = (id: number, text: string) => `<< /S /P /Pg 3 0 R /K ${id} /ActualText (${text}) >>`;
  const tags = [element(0, "covered, as tagged"), element(1, "unseen, as tagged"), element(2, "shown, as tagged")];
  const file = testPdf(
    { 3: testPage(`/Contents 4 0 R /Resources << ${resources} >>`), 4: testStream(content.join(" ")) },
    `/StructTreeRoot << /K [${tags.join(" ")}] >>`,
  );
  const { bytes, removed } = await sanitise(file, {
    ...only({ hiddenText: true, overlapping: true }),
    geometry: removeHiddenContent,
  });
  expect(removed).toEqual({ hiddenText: 1, overlapping: 1 });
  const text = await textOf(bytes);
  expect(text).not.toMatch(/covered|unseen/);
  expect(text).toMatch(/\(shown\)/);
  // MCID 2 is still marked on the page, so its element keeps its words.
  expect(text).toMatch(/shown, as tagged/);
});

test("nothing tells of the texts that were taken out of forms, however deep", async () => {
  const marked = (mark: string, content: string) => `/Span ${mark} BDC ${content} EMC`;
  // At an x of 900 the text is beyond the page but within the `BBox` of its form, so it is the
  // page that cuts it off.
  const text = (x: number) => `BT /F 10 Tf ${x} 10 Td (SECRET) Tj ET`;
  // Two texts for each form that uses this: one mark has its words inline, the other takes them
  // from the resources.
  const outside = `${marked("<< /MCID 0 /ActualText (SECRET) >>", text(900))} ${marked("/Named", text(900))}`;
  // Visible content in the same form, whose mark and element must survive the edit.
  const shown = marked("<< /MCID 1 /ActualText (shown) >>", "0 0 9 9 re f");
  const form = (content: string, entries = "", named = "") => {
    const resources = `/Font << /F 20 0 R >> /Properties << /Named << /Alt (SECRET) >> >> /XObject << ${named} >>`;
    return testStream(
      content,
      `/Type /XObject /Subtype /Form /BBox [0 0 999 99] /Resources << ${resources} >> ${entries}`,
    );
  };
  // `Stm` says that the number belongs to the content of form 11. The same number on the page
  // would be something else.
  const element = (id: number, words: string) =>
    `<< /S /P /ActualText (${words}) /K << /Type /MCR /Pg 3 0 R /Stm 11 0 R /MCID ${id} >> >>`;
  // `Outer` draws `Inner`, so texts lie one and two forms deep. The mark around `/Unseen Do` is on
  // the page, while the text that it repeats is in form 12. `StructParents` on form 11 is how an
  // edited copy is recognised as its heir.
  const file = testPdf(
    {
      3: testPage("/Contents 4 0 R /Resources << /XObject << /Outer 10 0 R /Unseen 12 0 R >> >>"),
      4: testStream(`/Outer Do ${marked("<< /E (SECRET) >>", "/Unseen Do")}`),
      10: form(`${outside} /Inner Do`, "", "/Inner 11 0 R"),
      11: form(`${outside} ${shown}`, "/StructParents 7"),
      12: form(marked("/Named", "BT /F 10 Tf 10 10 Td 3 Tr (SECRET) Tj ET")),
      20: "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>",
    },
    `/StructTreeRoot << /K [${element(0, "SECRET")} ${element(1, "as tagged")}] >>`,
  );
  const { bytes, removed } = await sanitise(file, {
    ...only({ hiddenText: true, outsidePage: true }),
    geometry: removeHiddenContent,
  });
  // Two texts each in forms 10 and 11 make 4, and the one in form 12 is hidden text.
  expect(removed).toEqual({ hiddenText: 1, outsidePage: 4 });
  const left = await textOf(bytes);
  expect(left).not.toContain("SECRET");
  expect(left).toContain("(shown)");
  // These words stay only if the element still names a form that is drawn: form 11 or the copy in
  // its place.
  expect(left).toContain("(as tagged)");
});

test("text that is filled with nothing is hidden text, too", async () => {
  const states = "/ExtGState << /Clear << /ca 0 >> /Solid << /ca 1 >> >>";
  // `unseen` is filled at opacity 0. `outlined` has the same opacity but mode 1, so its stroke
  // shows. `Q` brings back opacity 1 and mode 0 for `seen`, and `/Solid` undoes `/Clear` before
  // `solid`.
  const content = testStream(
    "q /Clear gs BT (unseen) Tj ET BT 1 Tr (outlined) Tj ET Q BT (seen) Tj /Clear gs /Solid gs (solid) Tj ET",
  );
  const file = testPdf({ 3: testPage(`/Contents 4 0 R /Resources << ${states} >>`), 4: content });
  const { bytes, removed } = await sanitise(file, only({ hiddenText: true }));
  expect(removed).toEqual({ hiddenText: 1 });
  expect((await textOf(bytes)).match(/\(\w+\) Tj/g)).toEqual(["(outlined) Tj", "(seen) Tj", "(solid) Tj"]);
});

test("text that can't be taken out without moving what follows is left and told", async () => {
  // No font is given for `/F`, so the width of `unseen` is unknown, and `seen` starts where it
  // ends. In `FULL` the operator `'` begins a new line, which is why the cut works there.
  const content = testStream("BT /F 9 Tf 3 Tr (unseen) Tj 0 Tr (seen) Tj ET");
  const result = await sanitise(testPdf({ 3: testPage("/Contents 4 0 R"), 4: content }), only({ hiddenText: true }));
  expect(result).toMatchObject({ removed: { hiddenText: 0 }, unread: 1 });
});

test("a signed file is refused, or loses its signatures", async () => {
  const signature = "<< /FT /Sig /T (s) /V << /Type /Sig /ByteRange [0 1 2 3] >> >>";
  const signed = testPdf({ 3: testPage(), 4: signature }, "/AcroForm << /Fields [4 0 R] /SigFlags 3 >>");
  // Without `allowSigned` the file is refused on loading, before anything is changed.
  await expect(sanitise(signed)).rejects.toMatchObject({ code: "signed" });
  const { bytes, removed } = await sanitise(signed, only({ allowSigned: true }));
  expect(removed).toEqual({ signatures: 1 });
  const { catalog } = await loadPdf(bytes);
  // Forms are off, so the form isn't deleted as a whole, and its flag for signatures has to go by
  // itself.
  expect(catalog.lookup(PDFName.of("AcroForm"))?.toString()).not.toContain("SigFlags");
});

test("photos lose what their cameras noted, and keep their picture and its colours", async () => {
  // The length takes two bytes and counts them, too: `ICC` gives 3 + 2 = 5. The high byte is fixed
  // at 0, so data may have at most 253 characters.
  const segment = (marker: number, data: string) =>
    `\xff${String.fromCharCode(marker)}\0${String.fromCharCode(data.length + 2)}${data}`;
  const [exif, remark, profile] = [segment(0xe1, "Exif 51.5N"), segment(0xfe, "by Ann"), segment(0xe2, "ICC")];
  // Within the scan, `\xff\0` is an escaped data byte and no marker, so the picture must not end
  // there but at `\xff\xd9`.
  const picture = `${segment(0xc0, "frame")}${segment(0xda, "scan")}\xff\0 pixels \xff\xd9`;
  const another = `\xff\xd8${exif}${picture}`; // phones keep what the picture was made of behind it
  const photo = `\xff\xd8${exif}${profile}${remark}${picture}${another}`;
  // In Latin-1 one character is one byte, so the packed bytes survive being written as text.
  const packed = latin1Text(deflateSync(Buffer.from(photo, "latin1")));
  const file = testPdf({
    3: testPage("/Resources << /XObject << /X 4 0 R /Y 5 0 R >> >>"),
    4: testStream(photo, "/Subtype /Image /Filter /DCTDecode"),
    5: testStream(packed, "/Subtype /Image /Filter [/FlateDecode /DCTDecode]"),
  });
  const { bytes, removed } = await sanitise(file, only({ metadata: true }));
  const left = (await loadPdf(bytes)).context.enumerateIndirectObjects().flatMap(([, object]) => {
    const isPhoto = object instanceof PDFRawStream && object.dict.has(PDFName.of("Subtype"));
    return isPhoto ? [latin1Text(pictureFileIn(object)!)] : [];
  });
  // The colour profile stays, while the notes and the second picture are gone.
  const plain = `\xff\xd8${profile}${picture}`;
  // Photos are counted, not segments: 2, though each lost several.
  expect([left, removed]).toEqual([[plain, plain], { metadata: 2 }]);
});
