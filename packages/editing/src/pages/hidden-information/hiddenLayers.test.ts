/*
 * Writes small PDFs with one shown and one hidden layer, removes what is hidden, and checks the
 * file as it reads after saving and loading again. A test hands its content and any replaced
 * objects to `layered`, and the bytes go through `removed`, which returns the counts, the page's
 * content and the text of all indirect objects. Searching that last text shows whether a word
 * survived anywhere, not just on the page.
 */
import { PDFName, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { decodedStreamBytes, pageContentStreams } from "../content/streams/storedStreams";
import { contentText } from "../content/streams/streamTokens";
import { collectGarbage, severReferences } from "../frame/collectGarbage";
import { loadPdf, savePdf } from "../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../testPdfs";
import { removeHiddenLayers } from "./hiddenLayers";

/**
 * /Both has no policy and so shows while either of its layers does: it is visible through 20. /Not
 * asks for /AllOn and is hidden because 21 is. /Y is a form that draws the image /P, so the image
 * can be reached directly or through the form.
 */
const RESOURCES =
  "/Resources << /Properties << /On 20 0 R /Off 21 0 R /Both 22 0 R /Not 23 0 R >> " +
  "/XObject << /X 30 0 R /Y 31 0 R /P 32 0 R >> >>";

/** Layers 20 (shown) and 21 (hidden), and a page with this content. */
function layered(content: string, objects: Readonly<Record<number, string>> = {}, configuration = "/OFF [21 0 R]") {
  // `objects` is spread last, so a test can replace any object by its number, even the page.
  return testPdf(
    {
      3: testPage(`/Contents 4 0 R ${RESOURCES} /Thumb 5 0 R`),
      4: testStream(content),
      5: testStream("thumb"),
      20: "<< /Type /OCG /Name (Shown) >>",
      21: "<< /Type /OCG /Name (Secret) >>",
      22: "<< /Type /OCMD /OCGs [20 0 R 21 0 R] >>",
      23: "<< /Type /OCMD /OCGs [20 0 R 21 0 R] /P /AllOn >>",
      30: testStream("0 0 1 1 re f % form", "/Type /XObject /Subtype /Form /BBox [0 0 1 1]"),
      31: testStream("/P Do % nested", `/Type /XObject /Subtype /Form /BBox [0 0 1 1] ${RESOURCES}`),
      32: testStream(
        "picture",
        "/Type /XObject /Subtype /Image /Width 7 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray",
      ),
      ...objects,
    },
    `/OCProperties << /OCGs [20 0 R 21 0 R] /D << ${configuration} /Order [20 0 R [21 0 R]] >> >>`,
  );
}

/**
 * The order matters: removal fills `dead`, severing takes away the references to these objects,
 * and only then can collecting find what nothing names any more.
 */
async function removed(bytes: Uint8Array) {
  const document = await loadPdf(bytes);
  const dead = new Set<PDFRef>();
  const result = removeHiddenLayers(document, dead);
  severReferences(document, dead);
  collectGarbage(document);
  const saved = await savePdf(document);
  expect(faultsOf(saved)).toBe("");
  const again = await loadPdf(saved);
  const texts = again.context.enumerateIndirectObjects().map(([, object]) => {
    const stream = pageContentStreams(again, object)[0];
    return `${object} ${stream ? contentText(decodedStreamBytes(stream, 9999) ?? new Uint8Array()) : ""}`;
  });
  const [page] = again.getPages();
  const [stream] = pageContentStreams(again, page.node.get(PDFName.of("Contents")));
  // Cuts leave spaces behind, so runs of white space are made one before the comparison.
  const content = contentText(decodedStreamBytes(stream, 9999)!).replace(/\s+/g, " ").trim();
  return { ...result, content, all: texts.join("\n") };
}

// In the first row nothing set inside applies later, so all from BDC to EMC goes as one piece.
// With "W f" the path must stay to clip, and only its painting turns into n. The Q and q of the
// sixth row belong to partners outside the mark and stay to keep the nesting. In the text row the
// hidden "0 9 Td" stays because the next Td counts from it: (y) stands at 18, not at 9.
test.each([
  ["1 w /OC /Off BDC 0 0 m 9 9 l S BT (x) Tj ET EMC 2 w", "1 w 2 w"],
  ["/OC /Off BDC q 5 w 0 0 m 9 9 l S Q /Span <</ActualText (x)>> BDC EMC EMC", ""],
  ["/OC /On BDC 0 0 m 9 9 l S EMC", "/OC /On BDC 0 0 m 9 9 l S EMC"],
  // What goes on to apply stays.
  ["/OC /Off BDC 1 0 0 RG 0 0 m 9 9 l S q 3 w f Q EMC 5 5 m 9 9 l S", "1 0 0 RG 5 5 m 9 9 l S"],
  ["q /OC /Off BDC 0 0 5 5 re W f EMC 9 9 re f Q", "q 0 0 5 5 re W n 9 9 re f Q"],
  ["q /OC /Off BDC 0 0 5 5 re f Q q EMC 1 w Q", "q Q q 1 w Q"],
  ["BT /OC /Off BDC 0 9 Td (x) Tj EMC 0 9 Td (y) Tj ET", "BT 0 9 Td 0 9 Td (y) Tj ET"],
  ["0 0 m /OC /Off BDC 9 9 l S EMC", "0 0 m 9 9 l n"],
  ["/OC /Not BDC 0 0 5 5 re f EMC /OC /Both BDC 1 w EMC", "/OC /Both BDC 1 w EMC"],
])("hidden content is cut out of %s", async (content, expected) => {
  const result = await removed(layered(content));
  expect(result).toMatchObject({ removed: 1, unread: 0, content: expected });
  expect(result.all).not.toMatch(/Secret|thumb/);
});

// /X is drawn again behind the mark and stays, while /Y goes and takes its nested picture along.
// In the second half the picture is drawn in hidden content too, but the visible /Y still needs
// it.
test("objects that only hidden content drew are gone, others stay", async () => {
  const hidden = await removed(layered("/OC /Off BDC /X Do /Y Do EMC /X Do"));
  expect(hidden.all).toContain("% form");
  expect(hidden.all).not.toMatch(/nested|picture/);
  const shown = await removed(layered("/OC /Off BDC /X Do /P Do EMC /Y Do"));
  expect(shown.all).toMatch(/picture/);
  expect(shown.all).not.toMatch(/% form/);
});

test("a layer whose content can't be cut stays hidden, and is told", async () => {
  // Without an EMC nobody can tell where the hidden content ends, so nothing is cut and layer 21
  // has to stay in the file and in /OFF.
  const unclosed = await removed(layered("/OC /Off BDC 0 0 5 5 re f"));
  expect(unclosed).toMatchObject({ removed: 0, unread: 1 });
  expect(unclosed.all).toMatch(/Secret/);
  expect(unclosed.all).toMatch(/\/OFF \[ \d+ 0 R \]/);
  // The page itself hides nothing here. The form can't be decoded, but its resources name the
  // hidden layer, which is enough to keep that layer.
  const locked = testStream("locked", `/Subtype /Form /BBox [0 0 1 1] /Filter /Crypt ${RESOURCES}`);
  expect(await removed(layered("1 w", { 30: locked }))).toMatchObject({ removed: 0, unread: 1 });
});

test("layers are hidden as they are when the document opens", async () => {
  const content = "/OC /Off BDC 1 w EMC";
  // /OFF lists the layer, but /AS applies its /ViewState on opening, and that turns it on: nothing
  // is hidden.
  const usage = "<< /Type /OCG /Name (Secret) /Usage << /View << /ViewState /ON >> >> >>";
  const automatic = "/OFF [21 0 R] /AS [<< /Event /View /Category [/View] /OCGs [21 0 R] >>]";
  expect(await removed(layered(content, { 21: usage }, automatic))).toMatchObject({ removed: 0 });
  // With /BaseState /OFF a layer is hidden unless /ON lists it, so 21 goes without being in /OFF.
  expect(await removed(layered(content, {}, "/BaseState /OFF /ON [20 0 R]"))).toMatchObject({ removed: 1 });
  expect(await removed(layered(content, {}, ""))).toMatchObject({ removed: 0, content });
});

test("annotations on hidden layers go, and memberships do without them", async () => {
  // 43 answers 42, which answers 40, so it is hidden two steps up. 44 refers to 40 as well, but as
  // a member of its group and not as an answer, and so it stays. /Both still shows through layer
  // 20 and keeps a list of one.
  const bytes = layered("/OC /Both BDC 1 w EMC", {
    3: testPage(`/Contents 4 0 R ${RESOURCES} /Annots [40 0 R 41 0 R 42 0 R 43 0 R 44 0 R]`),
    40: "<< /Subtype /Text /Rect [0 0 9 9] /Contents (hidden note) /OC 21 0 R /Popup 41 0 R >>",
    41: "<< /Subtype /Popup /Rect [0 0 9 9] /Parent 40 0 R >>",
    42: "<< /Subtype /Text /Rect [0 0 9 9] /Contents (hidden answer) /IRT 40 0 R >>",
    43: "<< /Subtype /Text /Rect [0 0 9 9] /Contents (hidden thanks) /IRT 42 0 R >>",
    44: "<< /Subtype /Text /Rect [0 0 9 9] /Contents (grouped) /IRT 40 0 R /RT /Group >>",
  });
  const { all } = await removed(bytes);
  expect(all).not.toMatch(/\(hidden|Popup/);
  expect(all).toContain("(grouped)");
  expect(all).toMatch(/\/OCGs \[ \d+ 0 R \]/);
});

test("the structure of the document no longer tells what was hidden", async () => {
  const element = (text: string, kids: string) => `<< /S /P /Pg 3 0 R /ActualText (${text}) /K ${kids} >>`;
  // /Elements on the shown layer keeps the three elements reachable. Otherwise they would be
  // collected as garbage, and "(gone)" would be missing whatever happened to the texts. Element 42
  // has a kid in visible content, so its text must stay.
  const bytes = layered("/OC /Off BDC /P <</MCID 0>> BDC 1 w EMC EMC /P <</MCID 1>> BDC 1 w EMC", {
    20: "<< /Type /OCG /Name (Shown) /Elements [40 0 R 41 0 R 42 0 R] >>",
    40: element("gone", "0"),
    41: element("shown", "1"),
    42: element("both", "[0 << /Type /MCR /MCID 1 >>]"),
  });
  const { all } = await removed(bytes);
  expect(all).not.toContain("(gone)");
  expect(all).toMatch(/\(shown\)[\s\S]*\(both\)/);
});
