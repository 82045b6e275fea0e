import {
  loadPdfAsIs,
  type PDFDocument,
  PDFName,
  PDFRef,
  savePdfAsIs,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { contentOf, plainFile, SITE_PLAN } from "@quorvel/pdf/security/testFiles";
import { expect, test } from "vitest";
import { type EncryptedRevisions, writeAsRevision } from "./writeAsRevision";

const sitePlan = new Uint8Array(plainFile(SITE_PLAN));

/** As `sitePlan`, with objects packed into object 3, as most programs write them, and a stream whose length is an object. */
const packed = new TestFile()
  .objectStream(3, {
    1: "<< /Type /Catalog /Pages 2 0 R >>",
    2: "<< /Type /Pages /Kids [5 0 R] /Count 1 >>",
    5: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 100] /Contents 4 0 R >>",
    6: "12",
  })
  .object(4, "<< /Length 6 0 R >>\nstream\n0 0 9 9 re f\nendstream");
const start = packed.text.length;
packed.crossReferences(
  7,
  [
    [1, 2, 3, 0],
    [2, 2, 3, 1],
    [3, 1, packed.offsets.get(3)!, 0],
    [4, 1, packed.offsets.get(4)!, 0],
    [5, 2, 3, 2],
    [6, 2, 3, 3],
    [7, 1, start, 0],
  ],
  "/Size 8 /Root 1 0 R",
);
const packedPlan = packed.end(start).bytes();

async function edit(bytes: Uint8Array, change: (document: PDFDocument) => void): Promise<Uint8Array> {
  const document = await loadPdfAsIs(bytes);
  change(document);
  return savePdfAsIs(document);
}

const addNote = ({ context, catalog }: PDFDocument) => {
  catalog.set(PDFName.of("Note"), context.register(context.obj({ Text: textString("a (new) note") })));
};

test.each<[string, Uint8Array, number, (document: PDFDocument) => void]>([
  ["nothing", sitePlan, 0, () => {}],
  ["nothing in a packed file", packedPlan, 0, () => {}],
  ["a new object", sitePlan, 2, addNote],
  ["a new object in a packed file", packedPlan, 2, addNote],
  [
    "a description where there was none",
    packedPlan,
    1,
    ({ context }) => {
      context.trailerInfo.Info = context.register(context.obj({ Title: textString("Bridge") }));
    },
  ],
])("an edited copy that changes %s becomes an update", async (_, original, objects, change) => {
  const edited = await edit(original, change);
  const result = await writeAsRevision(original, edited);
  expect(result.objects).toBe(objects);
  expect(result.bytes.subarray(0, original.length)).toEqual(original);
  expect(contentOf(result.bytes)).toEqual(contentOf(edited));
  expect((await writeAsRevision(result.bytes, edited)).bytes).toBe(result.bytes);
});

test("nothing is lost when a new object takes the number of one that held others", async () => {
  const edited = await edit(await edit(packedPlan, () => {}), (document) => {
    document.context.largestObjectNumber = 2;
    addNote(document);
  });
  const { bytes } = await writeAsRevision(packedPlan, edited);
  expect(contentOf(bytes)).toEqual(contentOf(edited));
});

test("what the editor removed doesn't come back where something still refers to it", async () => {
  const edited = await edit(sitePlan, ({ context }) => void context.delete(PDFRef.of(6)));
  const { bytes, objects } = await writeAsRevision(sitePlan, edited);
  expect([objects, contentOf(bytes)]).toMatchObject([1, { root: { Metadata: null } }]);
});

/** Signed by two people; the second signature certifies it for filling in, and covers all of the file. */
const signedPlan = (() => {
  const file = (length: string) =>
    plainFile({
      ...SITE_PLAN,
      1: "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [7 0 R 8 0 R] >> >>",
      7: "<< /FT /Sig /T (owner) /V << /Type /Sig /ByteRange [0 9 9 99999] >> >>",
      8: `<< /FT /Sig /T (builder) /V << /Type /Sig /ByteRange [0 9 9 ${length}] /Reference [<< /TransformMethod /DocMDP >>] >> >>`,
    });
  return new Uint8Array(file(String(file("0000").length - 9).padStart(4, "0")));
})();
const sameBytes: EncryptedRevisions = { original: signedPlan, unlock: (bytes) => bytes };

test.each<[string, string, (document: PDFDocument) => void, EncryptedRevisions?]>([
  ["nothing", "unmodified", () => {}],
  ["page content", "disallowed", ({ context }) => void context.assign(PDFRef.of(4), context.stream("1 0 0 rg"))],
  ["nothing in an encrypted drawing", "unmodified", () => {}, sameBytes],
  ["nothing in one that can't be decrypted", "disallowed", () => {}, { ...sameBytes, unlock: () => null }],
  ["nothing in one with too many revisions", "disallowed", () => {}, { ...sameBytes, maxRevisions: 1 }],
])("signatures judge a copy that changes %s", async (_, status, change, encrypted) => {
  const { signatures } = await writeAsRevision(signedPlan, await edit(signedPlan, change), { encrypted });
  expect(signatures).toEqual([
    { field: "owner", status: "disallowed" },
    { field: "builder", status },
  ]);
});

test("a file that can't take the copy as an update is refused", async () => {
  const encrypted = plainFile(SITE_PLAN, "/Root 1 0 R /Encrypt << /Filter /Standard >>");
  await expect(writeAsRevision(encrypted, sitePlan)).rejects.toThrow("An encrypted PDF cannot take an update here");
  const other = plainFile({ ...SITE_PLAN, 7: SITE_PLAN[1]! }, "/Root 7 0 R");
  await expect(writeAsRevision(sitePlan, other)).rejects.toThrow("The edited copy is not a revision of this PDF");
});
