/*
 * Checks links in both directions: how a link markup is written as a PDF annotation, and how the
 * annotation is read after another program has changed it. The first group calls
 * `writeLinkAnnotation` directly on a new document of two pages. The next test goes through whole
 * files, with one edit between writing and reading. The table at the end covers `gotoActionOf`
 * alone, with its odd and incomplete destinations.
 */
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { makeElement, serializeXml, withAttribute, type XmlElement } from "@quorvel/core/guardedXml";
import { type LinkTarget, linkFromXfdf, linkToXfdf } from "@quorvel/core/links/linkRecord";
import {
  loadPdfAsIs,
  PDFDict,
  PDFDocument,
  type PDFHexString,
  PDFName,
  savePdfAsIs,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { plainFile } from "@quorvel/pdf/security/testFiles";
import { describe, expect, test } from "vitest";
import { createAnnotation } from "../../model/operations/createAndUpdate";
import { readXfdf } from "../../xfdf/documents";
import { readPdfAnnotations } from "../reading/readPdfAnnotations";
import { markupsAsUpdate } from "../save-update/markupUpdate";
import { pdfWithMarkups } from "../writing/pdfWithMarkups";
import { gotoActionOf } from "./gotoAction";
import { writeLinkAnnotation } from "./linkAnnotation";

/**
 * The last value has more than three decimals, which shows that quad points are rounded.
 */
const rect = { x1: 1, y1: 2, x2: 30, y2: 4.00049 };
const TWO_PAGES = plainFile(
  {
    1: "<< /Type /Catalog /Pages 2 0 R >>",
    2: "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /MediaBox [0 0 99 99] >>",
    3: "<< /Type /Page /Parent 2 0 R >>",
    4: "<< /Type /Page /Parent 2 0 R >>",
  },
  "/Root 1 0 R",
);

// The callback is async because the table below needs the page references while the tests are
// being collected.
describe("link annotations", async () => {
  const document = await PDFDocument.create();
  const pages = [document.addPage().ref, document.addPage().ref];

  // The markup's id "b" differs from the "a(1)" in the element, so a test can tell which of them
  // is written.
  const write = (element: XmlElement, page = 1) =>
    writeLinkAnnotation(document, pages, createAnnotation("unknown", { id: "b", page, element }));
  const link = (target: LinkTarget) =>
    linkToXfdf({ id: "a(1)", page: 1, rect, quads: [quadFromRect(rect)], target, source: "markup" });
  // Gives undefined where no annotation was written, while `write` itself gives null.
  const actionOf = (target: LinkTarget) => write(link(target))?.lookup(PDFName.of("A"), PDFDict);

  // Characters other than letters and digits are dropped from a name, and "NextPage" stands in
  // when none are left. A zoom of 0 is written as null.
  test.each<[target: LinkTarget, action: string]>([
    [{ kind: "named", name: "Next Page!" }, "/S /Named /N /NextPage"],
    [{ kind: "named", name: "?!" }, "/S /Named /N /NextPage"],
    [{ kind: "page", page: 0, at: { x: 100, y: null, zoom: 0 } }, `/S /GoTo /D [ ${pages[0]} /XYZ 100 null null ]`],
    [{ kind: "page", page: 0, at: null }, `/S /GoTo /D [ ${pages[0]} /Fit ]`],
  ])("lead to %j", (target, action) => {
    expect(String(actionOf(target)).replace(/\s+/g, " ")).toBe(`<< ${action} >>`);
  });

  test("hold an address as plain bytes", () => {
    // Just the ü is outside printable ASCII; it becomes its two UTF-8 bytes, C3 and BC, in percent
    // form.
    const uri = actionOf({ kind: "uri", uri: "mailto:büro@example.org" })?.get(PDFName.of("URI")) as PDFHexString;
    expect(new TextDecoder().decode(uri.asBytes())).toBe("mailto:b%C3%BCro@example.org");
  });

  test("keep the markup beside what other viewers read", () => {
    const element = link({ kind: "remote", file: "plans/a.PDF", page: 3 });
    const annotation = write(element)!;
    const text = (key: string) => (annotation.get(PDFName.of(key)) as PDFHexString).decodeText();
    // A copy of a link has a name of its own.
    expect(text("NM")).toBe("b");
    expect(text("QuorvelXFDF")).toBe(serializeXml(withAttribute(element, "name", "b")));
    // The upper corners come before the lower ones, and 4.00049 is rounded to 4.
    expect(String(annotation.get(PDFName.of("QuadPoints")))).toBe("[ 1 4 30 4 1 2 30 2 ]");
  });

  test("are left out when they lead nowhere", () => {
    expect(actionOf({ kind: "page", page: 2, at: null })).toBeUndefined();
    // `linkAction` itself refuses just blanks around a segment, as in "plans /a.pdf". The other
    // paths have to be refused earlier, when the link is read from its element.
    for (const file of ["../plans/a.pdf", "C:\\a.pdf", "a.PDF%20", "plans /a.pdf"]) {
      expect(actionOf({ kind: "remote", file, page: 0 })).toBeUndefined();
    }
    // The link itself is valid here, but its markup lies on a third page that the document doesn't
    // have.
    expect(write(link({ kind: "named", name: "NextPage" }), 2)).toBeNull();
    expect(write(makeElement("sound"))).toBeNull();
  });
});

test("a link that another program changed is read as it now is, and isn't changed back", async () => {
  const element = linkToXfdf({ id: "a", page: 0, rect, target: { kind: "page", page: 1, at: null }, source: "markup" });
  const bytes = await pdfWithMarkups(TWO_PAGES, [createAnnotation("unknown", { id: "a", page: 0, element })]);
  // Each edit starts from the same saved bytes, so the changes of one case don't reach the next.
  const readAfter = async (edit: (annotation: PDFDict, document: PDFDocument) => void) => {
    const document = await loadPdfAsIs(bytes);
    edit(document.getPage(0).node.Annots()!.lookup(0, PDFDict), document);
    const edited = await savePdfAsIs(document);
    const [markup] = readXfdf((await readPdfAnnotations(edited)).xfdf!).annotations;
    return { edited, markup, link: markup.type === "unknown" ? linkFromXfdf(markup.element) : null };
  };
  // Replaces the given entries and leaves the others, among them the markup that is kept in the
  // annotation.
  const set = (entries: object) => (annotation: PDFDict) => {
    const changes = annotation.context.obj(entries as never) as unknown as PDFDict;
    for (const [key, value] of changes.entries()) annotation.set(key, value);
  };

  const uri = { kind: "uri", uri: "https://example.org/" };
  expect((await readAfter(set({ Rect: [5, 5, 9, 9] }))).link?.rect).toEqual({ x1: 5, y1: 5, x2: 9, y2: 9 });
  expect((await readAfter(set({ A: { S: "URI", URI: textString(uri.uri) } }))).link?.target).toEqual(uri);
  // The annotation refers to the page object, not to its number. The new page takes index 1, so
  // the same object is now found at 2.
  const inserted = await readAfter((_, document) => document.insertPage(1));
  expect(inserted.link?.target).toEqual({ kind: "page", page: 2, at: null });
  // No markup can tell that it runs a script.
  const { edited, markup } = await readAfter(set({ A: { S: "JavaScript", JS: textString("1") }, Border: [0, 0, 3] }));
  // The markup comes back with its old element, and saving it must leave the script and the
  // changed border alone, so the update is empty.
  expect(await markupsAsUpdate(edited, [markup])).toHaveLength(0);
});

const NOWHERE = { type: "unknown", subtype: "GoTo" };

// The third row takes its page from the entry of its own, 1, but the kind and the place from the
// list. In the fourth, the left side is null, so x is the right side, 5, and y stays null without
// a bottom or top.
test.each<[data: unknown, action: unknown]>([
  [
    { D: [3, { name: "FitR" }, 10, 20, 5, 40] },
    { type: "goto", page: 3, fit: "FitR", at: { x: 5, y: 40, zoom: null } },
  ],
  [
    { page: "2", fit: "XYZ", args: ["7", "", 0] },
    { type: "goto", page: 2, fit: "XYZ", at: { x: 7, y: null, zoom: null } },
  ],
  [
    { page: 1, dest: [3, "FitBH", 9] },
    { type: "goto", page: 1, fit: "FitBH", at: { x: null, y: 9, zoom: null } },
  ],
  [{ D: [0, "FitR", null, null, 5] }, { type: "goto", page: 0, fit: "FitR", at: { x: 5, y: null, zoom: null } }],
  [{ D: [0, "Odd", 1] }, { type: "goto", page: 0, fit: "Fit" }],
  [{ page: -1 }, NOWHERE],
  [{ page: "" }, NOWHERE],
  [{ D: "chapter" }, NOWHERE],
])("reads the destination %j", (data, action) => expect(gotoActionOf(data)).toEqual(action));
