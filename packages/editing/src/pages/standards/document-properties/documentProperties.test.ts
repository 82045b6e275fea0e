/*
 * Checks properties through whole small files: they are built as text, read or written, and read
 * back. The last test calls the packet helpers directly. A fixed clock makes the modification date
 * predictable where it is compared.
 */
import { describe, expect, test } from "vitest";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { readDocProps, writeDocProps } from "./documentProperties";
import { pdfDateToXmp } from "./metadataText";
import { updateXmp, xmpPdfA, xmpUnsafe } from "./xmp";

/**
 * The title has brackets and a backslash, which PDF strings must escape, and a letter outside
 * Latin-1. The empty subject asks for removal.
 */
const NEW = { title: "Plan (A) \\ Ω", author: "Ada", subject: "", keywords: "a, b", displayDocTitle: true };
const NOW = { now: new Date("2024-05-06T07:08:09Z") };

describe("reading", () => {
  test("pages, version, texts and fonts", async () => {
    // Both pages come out nearly alike. The first is turned to 792 by 612; the second counts in
    // units of two points, so 396.2 by 306 becomes 792.4 by 612. The difference of 0.4 is within
    // the tolerance of 0.5.
    const file = testPdf(
      {
        3: testPage("/Rotate 90 /Resources << /Font << /F1 5 0 R /F2 6 0 R >> >>", "0 0 612 792"),
        4: testPage("/UserUnit 2", "0 0 396.2 306"),
        5: "<< /Type /Font /Subtype /TrueType /BaseFont /ABCDEF+Arial /FontDescriptor << /FontFile2 8 0 R >> >>",
        6: "<< /Type /Font /Subtype /Type3 /Name /Marks >>",
        7: "<< /Title (Ground floor) /CreationDate (D:20240102) >>",
      },
      "/Version /1.9 /MarkInfo << /Marked true >>",
      "/Info 7 0 R",
    );
    // Arial counts as not embedded because object 8, its font file, doesn't exist. The six letters
    // and plus sign mark a subset and are left out of the name.
    expect(await readDocProps(file)).toMatchObject({
      pageCount: 2,
      pageSize: { width: 792, height: 612 },
      mixedSizes: false,
      pdfVersion: "1.9",
      title: "Ground floor",
      created: "2024-01-02T00:00:00Z",
      tagged: true,
      signed: false,
      fonts: [
        { name: "Arial", type: "TrueType", embedded: false, subset: true },
        { name: "Marks", type: "Type3", embedded: true, subset: false },
      ],
    });
  });

  test("dates", () => {
    // Parts missing from a date become the first month, the first day and midnight UTC. Text that
    // isn't a PDF date gives null.
    expect(
      ["D:20240102131415+01'30'", "2024", "D:20240102131415Z00'00'", "May 2024"].map((text) => pdfDateToXmp(text)),
    ).toEqual(["2024-01-02T13:14:15+01:30", "2024-01-01T00:00:00Z", "2024-01-02T13:14:15Z", null]);
  });
});

describe("writing", () => {
  test("what was written is read again, and empty texts are taken out", async () => {
    const file = testPdf({ 3: testPage(), 4: "<< /Subject (Old) /Producer (Maker) >>" }, "", "/Info 4 0 R");
    const written = await writeDocProps(file, NEW, NOW);
    expect(written).toMatchObject({ xmpCreated: true, warnings: [] });
    const props = await readDocProps(written.bytes);
    expect(props).toMatchObject({ title: NEW.title, author: "Ada", producer: "Maker", displayDocTitle: true });
    // The old subject must be gone, not stored as an empty string.
    expect([props.subject, props.modified]).toEqual([undefined, "2024-05-06T07:08:09Z"]);
  });

  test("a packet keeps what else it holds, whatever its prefixes are; an unsafe one is written anew", async () => {
    const packet = (inside: string) =>
      `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="r"><rdf:Description rdf:about="" ${inside}` +
      "</rdf:Description></rdf:RDF></x:xmpmeta>";
    // The prefix d stands for the Dublin Core namespace here, so an edit that looked for dc alone
    // would leave the old title behind. The q element belongs to no known schema and has to
    // survive.
    const own = packet(
      'xmlns:d="http://purl.org/dc/elements/1.1/" xmlns:q="urn:q"><d:title>Old</d:title><d:creator/><q:job>7</q:job>',
    );
    const withPacket = (xml: string) =>
      testPdf({ 3: testPage(), 4: testStream(xml, "/Type /Metadata /Subtype /XML") }, "/Metadata 4 0 R");
    // Latin-1 gives one character for each byte, so the packet can be searched inside the binary
    // file. This works only while the packet is stored uncompressed.
    const kept = new TextDecoder("latin1").decode((await writeDocProps(withPacket(own), NEW, NOW)).bytes);
    expect([kept.includes("<q:job>7</q:job>"), /Old|<d:creator/.test(kept), kept.includes("<dc:creator>")]).toEqual([
      true,
      false,
      true,
    ]);

    // The comment alone is reason enough to give up editing. The claim still has to be found in
    // the old text, and its lower-case b comes back as a capital.
    const commented = packet("><!-- --><pdfaid:part>2</pdfaid:part><pdfaid:conformance>b</pdfaid:conformance>");
    const fresh = await writeDocProps(withPacket(commented), NEW, NOW);
    expect(fresh.warnings.join(" ")).toMatch(/\(has a comment or CDATA\).*PDF\/A-2B claim is kept/);
    expect((await readDocProps(fresh.bytes)).pdfa).toEqual({ part: "2", conformance: "B" });
    const unbound = await writeDocProps(withPacket(packet("><dc:title>Old</dc:title>")), NEW, NOW);
    expect(unbound.warnings.join(" ")).toContain("(a prefix is not bound)");
  });

  test("a signed file is refused until that is allowed", async () => {
    // The signature dictionary isn't linked from a form field or page, and must be noticed all the
    // same.
    const signed = testPdf({ 3: testPage(), 4: "<< /Type /Sig /ByteRange [0 1 2 3] >>" });
    await expect(writeDocProps(signed, NEW)).rejects.toThrow("saving new properties invalidates its signatures");
    expect((await writeDocProps(signed, NEW, { allowSigned: true })).bytes.length).toBeGreaterThan(0);
  });
});

test("why a packet can't be edited", () => {
  const rdf = (inside: string) => `<rdf:RDF a="1">${inside}</rdf:RDF>`;
  // Each text is paired with the reason expected for it, and null means that it can be edited. The
  // first shows that an unbound prefix passes this check; it is reported elsewhere, as the test
  // above shows.
  const cases: [string, string | null][] = [
    [rdf("<a:b/>"), null],
    [`<!doctype x>${rdf("")}`, "has a DTD"],
    [rdf('<a xmlns="u"></a>'), "has a default namespace"],
    [rdf('<a xmlns:p="u"/><a xmlns:p="v"/>'), "a prefix is bound twice"],
    ["<a></a>", "no rdf:RDF"],
    [rdf("<a>"), "unbalanced"],
    [rdf("<a>".repeat(70) + "</a>".repeat(70)), "nested too deeply"],
  ];
  expect(cases.map(([text]) => xmpUnsafe(text))).toEqual(cases.map(([, reason]) => reason));
  expect(updateXmp(null, { modified: "2024" })).toMatchObject({ created: true, reason: "missing" });
  // A claim may also be written as an attribute, and a missing conformance gives an empty string.
  expect(xmpPdfA('pdfaid:part = "3"')).toEqual({ part: "3", conformance: "" });
});
