/*
 * Builds small PDFs in memory, runs `optimisePdf` on them and checks the bytes and the report
 * together. The first test loads the result again to see which objects its references reach. The
 * others cover the two ways out: the caller's own array comes back when nothing is gained, and a
 * signed file is refused unless that is allowed.
 */
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFName, type PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { loadPdf } from "../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../testPdfs";
import { optimisePdf } from "./optimise";

/**
 * 14 characters repeated 200 times give 2800 bytes, far over the 64 from which a stream is packed.
 */
const form = (entries = "") => testStream("0 0 m 9 9 l S ".repeat(200), `/Subtype /Form ${entries}`);

test("plain streams are packed, equal ones become one, and unused objects go", async () => {
  const bytes = testPdf(
    {
      3: testPage("/Resources << /XObject << /A 5 0 R /B 6 0 R /C 7 0 R >> >>"),
      5: form("/BBox [0 0 9 9]"),
      6: form("/BBox [0 0 9 9]"),
      7: form("/BBox [0 0 8 8]"),
      8: testStream("x".repeat(63)),
      9: testStream("<x:xmpmeta/>".repeat(50), "/Type /Metadata /Subtype /XML"),
    },
    "/Metadata 9 0 R",
  );
  const { bytes: smaller, report } = await optimisePdf(bytes);
  expect(faultsOf(smaller)).toBe("");
  expect(smaller.length).toBeLessThan(bytes.length / 2);
  // Packing runs before merging, so both equal forms count: objects 5, 6 and 7 make three. Object
  // 8 has 63 bytes, one too few.
  expect(report).toMatchObject({ before: bytes.length, after: smaller.length, compressed: { streams: 3 } });
  expect(report.duplicates.streams).toBe(1);
  // Object 6, which 5 now stands for, and object 8, which no other object refers to.
  expect(report.unused.objects).toBe(2);
  const document = await loadPdf(smaller);
  const forms = dictEntry(dictEntry(document.getPages()[0].node, "Resources")!, "XObject")!;
  const [a, b, c] = ["A", "B", "C"].map((name) => forms.get(PDFName.of(name)));
  expect(a).toBe(b);
  expect(a).not.toBe(c);
  // Archive files may not have it packed.
  const metadata = document.catalog.lookup(PDFName.of("Metadata")) as PDFRawStream;
  expect(metadata.dict.has(PDFName.of("Filter"))).toBe(false);
});

test("the very bytes come back when nothing is gained", async () => {
  const { bytes: once } = await optimisePdf(testPdf({ 3: testPage("/Contents 4 0 R"), 4: form() }));
  const again = await optimisePdf(once);
  // `toBe` asks for the same array, not for equal content.
  expect(again.bytes).toBe(once);
  expect(again.report).toMatchObject({ before: once.length, after: once.length, structure: 0 });
  // The stream has a filter already, so packing saves 0, less than the 1% asked for below.
  const noise = Array.from({ length: 5000 }, (_, index) => String.fromCharCode((index * index * 7919) % 251)).join("");
  const full = testPdf({ 3: testPage("/Contents 4 0 R"), 4: testStream(noise, "/Filter /DCTDecode") });
  expect((await optimisePdf(full, { skipSaveBelowFraction: 0.01 })).bytes).toBe(full);
});

test("a signed file is refused unless that is allowed", async () => {
  // Object 5 is referred to by nothing; its /ByteRange alone makes the file count as signed.
  const signed = testPdf({ 3: testPage("/Contents 4 0 R"), 4: form(), 5: "<< /ByteRange [0 1 2 3] >>" });
  await expect(optimisePdf(signed)).rejects.toMatchObject({ code: "signed" });
  expect((await optimisePdf(signed, { allowSigned: true })).bytes.length).toBeLessThan(signed.length);
});
