import { saveReport } from "@app/adapter/documents/saving/wholeFiles";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved, noteSaved } from "@app/state/drawing/changes";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readClaims } from "@quorvel/editing/pages/standards/fileClaims";
import { toPdfA } from "@quorvel/editing/pages/standards/pdfA";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import type { SealCheck } from "@quorvel/forms/digital/verification/seals-and-findings/checkSeals";
import type { SignatureCheck } from "@quorvel/forms/digital/verification/signature-check/signatureCheck";
import { SIGNATURE_DATA_KEYS } from "@quorvel/forms/fields/dataKeys";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { isUpdatedFile } from "@quorvel/pdf/objects/syntax/startxref";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { encryptedUpdate } from "@quorvel/pdf/security/document-security/encryptedUpdate";
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { expect, onTestFinished, test, vi } from "vitest";
import { addValidation } from "./addingValidation";
import { signaturesStore } from "./signaturesState";
import { type SigningChoices, sign } from "./signing";

const signed = vi.hoisted(() => vi.fn());
vi.mock("./routeSignRequest", () => ({ routeSignRequest: signed, desktopSigns: () => false }));
vi.mock("./checking", () => ({ ensureChecked: async () => {} }));
vi.mock("./placedSignatures", async (original) => ({
  ...(await original<typeof import("./placedSignatures")>()),
  placedSignatures: () => [{ id: "mine", appearance: {} }],
}));
const keepCopy = vi.hoisted(() => vi.fn(async (..._: unknown[]) => ({ name: "plan (signed).pdf" })));
vi.mock("@app/drawings/exporting/keepCopy", () => ({ keepCopy }));
vi.mock("@app/drawings/opening/openBytes", () => ({ openBytes: async () => ({}) }));
const loadFont = vi.hoisted(() => vi.fn());
vi.mock("@quorvel/annotations/pdf/appearance-fonts/fontFiles", () => ({ pdfFontFetcher: () => loadFont }));
const validating = vi.hoisted(() => vi.fn());
vi.mock("@quorvel/forms/digital/validation-data/addValidationData", () => ({
  addValidationData: validating,
  LtvError: Error,
}));
const [agrees, asks] = vi.hoisted(() => [vi.fn(), vi.fn()]);
vi.mock("@app/drawings/exporting/signatureWarning", () => ({
  agreesToBreak: agrees.mockResolvedValue(true),
  askAnyway: asks.mockResolvedValue(false),
}));

test("the signed copy has all markups, and the drawing itself is no more saved than before", async () => {
  const bytes = new Uint8Array(1);
  const drawing = makeDrawing({ name: "plan.pdf", bytes, pageIds: newPageIds(1) });
  const markup = (id: string) =>
    createAnnotation("square", { id, page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 });
  drawing.store.put([markup("note"), markup("mine")]);
  const written: string[][] = [];
  setCurrentAdapter(
    fakeAdapter({
      lockUpdate: () => null,
      signedBytes: () => null,
      takeSavePicture: async () => {
        const { token, changes, store } = drawing;
        return { drawing, token, changes, bytes, markups: store.all(), options: {} };
      },
      savePdfReport: async ({ picture } = {}) => {
        written.push(picture!.markups.map(({ id }) => id));
        return { bytes, breaks: [] };
      },
    }),
  );
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  signed.mockResolvedValue({ ok: true, bytes, field: "Signature1", audit: { auditPage: null }, validation: null });
  const choices = { target: { kind: "invisible" }, timestampUrl: "", auditPage: true } as SigningChoices;

  expect([await sign(choices), isUnsaved(drawing)]).toEqual([null, false]);
  expect(appStore.get().toast?.text).toContain("It has no audit trail page");
  expect(await sign({ ...choices, target: { kind: "placed", id: "mine" } })).toBeNull();
  expect(written).toEqual([["note", "mine"], ["note"]]);
  expect([drawing.store.has("mine"), isUnsaved(drawing)]).toEqual([false, true]);

  await sign(choices);
  expect(isUnsaved(drawing)).toBe(true);

  // What was drawn into a field becomes the look of its signature, which would else stand on it.
  const strokes = [[1, 9].map((at) => ({ x: at, y: at }))];
  const data = { [SIGNATURE_DATA_KEYS.role]: "signature", [SIGNATURE_DATA_KEYS.field]: "owner" };
  drawing.store.put([createAnnotation("ink", { id: "drawn", page: 0, strokes, highlighter: false, data })]);
  await sign({ ...choices, target: { kind: "field", field: "owner" } });
  expect([written.at(-1), drawing.store.has("drawn")]).toEqual([["note"], false]);
  expect(signed.mock.lastCall![0]).toMatchObject({ field: "owner", appearance: { graphic: { kind: "ink" } } });

  signed.mockResolvedValue({ ok: false, code: "timestamp", error: "The time stamp server could not be reached" });
  expect(await sign(choices)).toContain('Untick "Trusted time stamp"');
});

test.each([
  ["invisible", false, undefined, ["PDF/A-2b"]],
  ["placed", false, "It is no longer PDF/A-2b.", undefined],
  ["placed", true, undefined, ["PDF/A-2b"]],
] as const)(
  "a signature that is %s (with fonts: %s) and the standard of its file",
  async (kind, hasFonts, note, claimed) => {
    loadFont.mockResolvedValue(hasFonts ? new Uint8Array(1) : null);
    const { bytes } = await toPdfA(testPdf({ 3: testPage() }), { part: "2b" });
    const drawing = makeDrawing({ name: "plan.pdf", bytes, pageIds: newPageIds(1) });
    drawing.store.put([
      createAnnotation("square", { id: "mine", page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 }),
    ]);
    const picture = { drawing, token: null, changes: 0, bytes, markups: [], options: {} };
    setCurrentAdapter(
      fakeAdapter({
        lockUpdate: () => null,
        signedBytes: () => null,
        takeSavePicture: async () => picture,
        savePdfReport: async () => ({ bytes, breaks: [] }),
      }),
    );
    await inTurn((turn) => setFrontDrawing(drawing, turn));
    signed.mockResolvedValue({ ok: true, bytes, field: "Signature1", audit: null, validation: null });
    await sign({ target: { kind, id: "mine" }, timestampUrl: "", auditPage: false } as SigningChoices);
    const { pdf } = signed.mock.lastCall![0];
    expect((await readClaims(bytesAsBlob(pdf)))?.standards).toEqual(claimed);
    expect(appStore.get().toast?.text.match(/It is no longer .*\./)?.[0]).toBe(note);
  },
);

test.each(["plain", "big", "protected", "redacted"])(
  "a %s drawing that is signed for the first time holds nothing of what was deleted before",
  async (kind) => {
    const used = [1, 2, 3];
    const file = new TestFile().object(1, "<< /Type /Catalog /Pages 2 0 R >>");
    file.object(2, "<< /Type /Pages /Count 1 /Kids [3 0 R] >>").object(3, testPage("/Note (Our weak clause)"));
    const former = file.table(used, "/Size 4 /Root 1 0 R").bytes();
    const present = file.object(3, testPage()).table(used, "/Size 4 /Root 1 0 R").bytes();
    const onDisk = kind === "plain" || kind === "big" ? null : protectedUpdate(former, present);
    const drawing = makeDrawing({ name: "plan.pdf", bytes: present, pageIds: newPageIds(1), ...onDisk });
    if (kind === "redacted") drawing.disk = null;
    const bytes = kind === "big" ? new Blob([present as BlobPart]) : drawing.bytes!;
    const picture = { drawing, token: null, changes: 0, bytes, markups: [], options: {} };
    setCurrentAdapter(
      fakeAdapter({
        protection: () => drawing.lock,
        takeSavePicture: async () => picture,
        savePdfReport: async (options = {}) => saveReport(options.picture!, options.hideMarkups),
      }),
    );
    await inTurn((turn) => setFrontDrawing(drawing, turn));
    signed.mockResolvedValue({ ok: true, bytes: present, field: "a", audit: null, validation: null });
    expect(await sign({ target: { kind: "invisible" }, timestampUrl: "" } as SigningChoices)).toBeNull();
    const [{ pdf, before = pdf }, , lock] = signed.mock.lastCall!;
    expect([isUpdatedFile(present), isUpdatedFile(before)]).toEqual([true, false]);
    const text = latin1Text(pdf);
    expect([text.includes("/MediaBox"), text.includes("weak clause")]).toEqual([true, false]);
    expect(await lock?.(pdf)).toEqual(drawing.lock ? before : undefined);
  },
);

test("hidden markups that the file has aren't signed, since nobody could take them out afterwards", async () => {
  const note = (id: string, comment: string) =>
    createAnnotation("square", { id, page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0, contents: comment });
  const markups = [note("open", "Crack in axis C"), note("private", "Our weak point")];
  const plain = testPdf({ 3: testPage() });
  const drawing = makeDrawing({ name: "plan.pdf", bytes: plain, pageIds: newPageIds(1) });
  const pictureOf = (bytes: Uint8Array, heldIds: ReadonlySet<string>) => {
    return { drawing, token: null, changes: 0, bytes, markups, unseen: new Set(["private"]), options: { heldIds } };
  };
  const saved = await saveReport(pictureOf(plain, new Set()));
  expect(latin1Text(saved.bytes)).toContain("Our weak point");
  drawing.bytes = saved.bytes;
  const takeSavePicture = async () => pictureOf(saved.bytes, new Set(["open", "private"]));
  setCurrentAdapter(
    fakeAdapter({
      takeSavePicture,
      savePdfReport: async (options = {}) => saveReport(options.picture!, options.hideMarkups),
    }),
  );
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  signed.mockResolvedValue({ ok: true, bytes: saved.bytes, field: "a", audit: null, validation: null });
  expect(await sign({ target: { kind: "invisible" }, timestampUrl: "" } as SigningChoices)).toBeNull();
  const text = latin1Text(signed.mock.lastCall![0].pdf);
  expect([text.includes("Crack in axis C"), text.includes("Our weak point")]).toEqual([true, false]);
  expect(appStore.get().toast?.text).toContain("1 hidden markup left out.");
  expect(keepCopy.mock.lastCall?.slice(2)).toEqual(["plan (signed).pdf", "pdf", true]); // it can't replace the drawing's file
});

/** A protected file with an update, as it is opened. */
function protectedUpdate(former: Uint8Array, present: Uint8Array) {
  const opened = (file: Uint8Array) => {
    const result = decryptWithPassword(file);
    if (result.status !== "unlocked") throw new Error(result.status);
    return result;
  };
  const first = protectWithPasswords(former, { permissionsPassword: "a" });
  const { bytes: firstPlain, lock } = opened(first);
  const file = encryptedUpdate(first, firstPlain, present, lock);
  const { bytes } = opened(file);
  return { bytes, lock, disk: { bytes: file, plain: bytes, from: bytes } };
}

test("a drawing is signed again without a word that isn't true of its earlier signatures", async () => {
  const bytes = new Uint8Array(1);
  const drawing = makeDrawing({ name: "plan.pdf", bytes, pageIds: newPageIds(1) });
  const breaks = ["owner", "seal"];
  const hidden = new Set(["private"]);
  setCurrentAdapter(
    fakeAdapter({
      hiddenMarkupIds: () => hidden,
      lockUpdate: () => null,
      signedUpdate: async () => ({ bytes, breaks: ["owner"], unsealed: ["seal", "other"] }),
    }),
  );
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  signaturesStore.set({ signatures: [{} as SignatureCheck], seals: [{ field: "seal" } as SealCheck] });
  onTestFinished(() => signaturesStore.set({ signatures: [], seals: [] }));
  signed.mockReset().mockResolvedValue({ ok: true, bytes, field: "Signature1", audit: null, validation: null });
  const choices = { target: { kind: "invisible" }, timestampUrl: "" } as SigningChoices;
  expect([await sign(choices), signed.mock.calls.length]).toEqual(["Nothing was signed", 0]);
  expect(asks).toHaveBeenLastCalledWith("Sign", "Others will find 1 hidden markup in the signed copy.");
  hidden.clear();
  agrees.mockResolvedValueOnce(false);
  expect([await sign(choices), signed.mock.calls.length]).toEqual(["Nothing was signed", 0]);
  expect(agrees).toHaveBeenLastCalledWith(breaks, "Sign");
  expect(await sign(choices)).toBeNull();
  expect(appStore.get().toast?.text).toBe("Signed copy downloaded and opened.");
  drawing.changes = 1;
  expect(await sign(choices)).toBeNull();
  expect(appStore.get().toast?.text).toBe("Signed copy downloaded. Markups made since opening are not in it.");
});

test("a file that somebody else has signed meanwhile isn't signed beside theirs unasked", async () => {
  const seen = { size: 1, digest: "a" };
  const drawing = makeDrawing({ name: "plan.pdf", token: "t", seen, bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  const hasChanged = vi.fn(async () => true);
  vi.stubGlobal("window", { quorvelDesktop: { hasChanged } });
  onTestFinished(() => void vi.unstubAllGlobals());
  expect(await sign({ target: { kind: "invisible" } } as SigningChoices)).toBe("Nothing was signed");
  expect(hasChanged).toHaveBeenCalledWith("t", seen);
  expect(asks).toHaveBeenCalledWith("Sign", expect.stringContaining("plan.pdf changed on disk"));
});

test.each([false, true])("what was saved on a signed drawing is in its copies (protected: %s)", async (isLocked) => {
  const [opened, saved, validated] = [1, 2, 3].map((byte) => Uint8Array.of(byte));
  const drawing = makeDrawing({ name: "plan.pdf", bytes: opened, pageIds: newPageIds(1) });
  const picture = { drawing, token: null, changes: 1, bytes: opened, markups: [], options: {} };
  setCurrentAdapter(
    fakeAdapter({
      lockUpdate: () => (isLocked ? async (plain) => plain : null),
      signedBytes: () => null,
      takeSavePicture: async () => picture,
      signedUpdate: async (options) => (options?.picture ? { bytes: saved, breaks: [], unsealed: [] } : null),
      savePdfReport: async () => ({ bytes: saved, breaks: [] }),
    }),
  );
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  signaturesStore.set({ signatures: [{} as SignatureCheck] });
  onTestFinished(() => signaturesStore.set({ signatures: [] }));
  signed.mockReset().mockResolvedValue({ ok: true, bytes: saved, field: "a", audit: null, validation: null });
  const signedFile = async () => {
    expect(await sign({ target: { kind: "invisible" }, timestampUrl: "" } as SigningChoices)).toBeNull();
    return [signed.mock.lastCall![0].pdf, appStore.get().toast?.text];
  };
  drawing.changes = 1;
  expect(await signedFile()).toEqual([opened, expect.stringContaining("are not in it, so earlier signatures")]);
  noteSaved(drawing, 1);
  expect(await signedFile()).toEqual([saved, "Signed copy downloaded and opened."]);

  validating.mockResolvedValue({ bytes: validated, written: true, signatures: [] });
  await addValidation();
  expect(validating.mock.lastCall![0]).toBe(saved);
});
