/*
 * Runs `createPdfFromFiles` in a browser against the real app store and looks at the drawing and
 * the toast that result. Each test starts with a drawing already open, which shows whether a
 * failed creation leaves it alone.
 */
import { openForCommands } from "@app/commands/pages/testCommands";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { relationsPart, testPackage } from "@quorvel/convert/create/testPackages";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createPdfFromFiles } from "./createPdf";

let end: () => Promise<void>;

beforeEach(async () => {
  // Each opening gives its own closing function, which `afterEach` calls before the next test
  // opens another drawing.
  ({ end } = await openForCommands(testDrawing([""])));
});

afterEach(() => end());

const fileOf = (name: string, bytes: Uint8Array | string) => new File([bytes as BlobPart], name);
/**
 * The text goes into the XML unescaped, so a test can pass markup to add a picture or to break the
 * document.
 */
const letter = (text: string) =>
  testPackage({
    "word/document.xml": `<w:document xmlns:w="w"><w:body><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:body></w:document>`,
    "word/_rels/document.xml.rels": relationsPart({}),
  });

test("an Office file opens as a new drawing", async () => {
  await createPdfFromFiles([fileOf("Contract v.2.docx", letter("Ωμέγα"))]);
  expect(appStore.get()).toMatchObject({
    doc: { name: "Contract v.2.pdf", phase: "ready" },
    toast: { text: "Created Contract v.2.pdf" },
  });
  // The new drawing exists only in memory until someone saves it.
  expect(isUnsaved(frontDrawing()!)).toBe(true);
});

test("what is not in the new drawing is told", async () => {
  await createPdfFromFiles([fileOf("a.docx", letter('</w:t><w:drawing><a:blip xmlns:a="a"/></w:drawing><w:t>'))]);
  expect(appStore.get().toast?.text).toBe("Created without 1 picture: a.pdf");
});

// "PK" opens every ZIP file, as Office files are, yet the ending .txt is still refused.
test.each<readonly [files: readonly File[], reason: string]>([
  [[fileOf("a.txt", "PK")], "a.txt is not a Word, Excel or PowerPoint file or a PNG or JPEG image."],
  [[fileOf("a.docx", letter("a")), fileOf("b.docx", letter("b"))], "Choose images, or one Office file."],
  [[fileOf("a.xlsx", letter("a"))], "The file is not an Excel workbook (no xl/workbook.xml)."],
  [[fileOf("a.docx", letter("</a>"))], "Malformed XML"],
])("nothing opens when a file can't be used", async (files, reason) => {
  await createPdfFromFiles(files);
  await vi.waitFor(() => expect(appStore.get().toast?.text).toContain(reason));
  // The drawing from `beforeEach` is still in front.
  expect(appStore.get().doc.name).toBe("plan.pdf");
});
