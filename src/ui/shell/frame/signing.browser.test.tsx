/*
 * Signs, changes and protects drawings in the frame and reads back what the check of signatures
 * says after each step. Much depends on which drawing is in front: the helpers act on that one,
 * and a successful signing puts a new drawing, named with "(signed)", in its place. Signing gives
 * null when it went through and otherwise the text for the person. Files that would be downloaded
 * are caught on the click of their link and kept by name.
 */
import { openProtection, saveProtectedCopy, saveUnprotectedCopy } from "@app/commands/document-tools/protectedCopies";
import { rotatePages } from "@app/commands/pages/pageOrder";
import { openBytes } from "@app/drawings/opening/openBytes";
import { runSave } from "@app/drawings/save-state/runSave";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { addField } from "@app/forms/design/designCommands";
import { addSignaturePicture } from "@app/forms/filling/fillMarkups";
import { formsStore } from "@app/forms/formsStore";
import { ensureChecked } from "@app/forms/signing-client/checking";
import { closeSign, openSign, signaturesStore } from "@app/forms/signing-client/signaturesState";
import { type SigningChoices, sign } from "@app/forms/signing-client/signing";
import { makeTestIdFile } from "@app/forms/signing-client/signingWorker";
import { isUnsaved } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK } from "@quorvel/core/geometry/colour";
import { testForm } from "@quorvel/forms/fields/testForm";
import { DEFAULT_PERMISSIONS } from "@quorvel/pdf/security/password-protection/permissions";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { showFrame, soon } from "./testFrame";

/**
 * The bytes come as promises, since the click that starts a download cannot wait for them.
 */
const downloads = new Map<string, Promise<Uint8Array>>();

beforeEach(async () => {
  downloads.clear();
  // A function with its own this, which is the clicked link; an arrow function would not get it.
  // Fetching starts within the click, before the page has a chance to revoke the address.
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    downloads.set(
      this.download,
      fetch(this.href).then(async (file) => new Uint8Array(await file.arrayBuffer())),
    );
  });
  // What showFrame resolves to is handed to the test runner, which calls it after the test to take
  // the frame down.
  return showFrame();
});
afterEach(() => void vi.restoreAllMocks());

const FORM = testForm({ price: { entries: "/FT /Tx" } });

/**
 * A newly made identity and the plainest choices: an invisible signature that certifies nothing.
 * Tests spread the result and replace what they are about, such as certify or target.
 */
async function signer(): Promise<SigningChoices> {
  const { p12 } = await makeTestIdFile("Ada Lane", "secret");
  return {
    identity: { kind: "pkcs12", bytes: p12, password: "secret" },
    target: { kind: "invisible" },
    ...{ reason: "", location: "", timestampUrl: "" },
    ...{ certify: null, validation: false, auditPage: false, auditRecord: false, seal: false },
  };
}

/** Each signature of the drawing in front: whether its content is unchanged, and what came later. */
async function checked(): Promise<readonly string[]> {
  // The check has to be through before the store is read. The strings come in the order of the
  // signatures, for example "valid allowed" and then "valid unmodified" for two.
  await ensureChecked();
  return signaturesStore.get().signatures.map(({ digest, permission }) => `${digest} ${permission.status}`);
}

function drawRectangle(): void {
  const box = { x1: 10, y1: 10, x2: 40, y2: 40 };
  engineInFront()
    .requireMarkupEngine()
    .store.add(createAnnotation("square", { page: 0, box, rotation: 0, colour: BLACK }));
}

test("a drawing is signed with its markups, filled in, and signed again", { timeout: 180_000 }, async () => {
  const plan = (await openBytes(FORM, "plan.pdf"))!;
  // Markups that the file brings along are read after opening. Drawing waits until that is done.
  await soon(() => expect(plan.ownMarkups).toBe("read"));
  drawRectangle();
  const strokes = [
    [
      { x: 0, y: 0 },
      { x: 90, y: 30 },
    ],
  ];
  const place = { page: 0, box: { x1: 50, y1: 50, x2: 150, y2: 90 }, rotation: 0 } as const;
  addSignaturePicture("signature", { kind: "ink", strokes, colour: "#000000", width: 2 }, place);
  // The picture is looked up by its type, because its id is needed as the place of the signature.
  const picture = plan.store.all().find(({ type }) => type === "ink")!;
  const options = await signer();
  const target = { kind: "placed", id: picture.id } as const;

  const wrong = { ...options.identity, password: "wrong" } as SigningChoices["identity"];
  expect(await sign({ ...options, target, identity: wrong })).toBe("Wrong password");
  // A failed signing leaves everything as it was: the picture is still there, the drawing is still
  // unsaved, and no file went out.
  expect([plan.store.has(picture.id), isUnsaved(plan), downloads.size]).toEqual([true, true, 0]);

  expect(await sign({ ...options, target, certify: 3 })).toBeNull();
  // The picture has gone into the signature and left the drawing, while the rectangle stays. The
  // original still counts as unsaved, because the signed file is a drawing of its own.
  expect([plan.store.all().map(({ type }) => type), isUnsaved(plan)]).toEqual([["square"], true]);
  const certified = frontDrawing()!;
  expect(certified.name).toBe("plan (signed).pdf");
  await soon(() => expect(certified.store.all().map(({ type }) => type)).toEqual(["square"]));
  expect(await checked()).toEqual(["valid unmodified"]);

  // As long as the field is missing, the access to null throws and soon tries again. focus returns
  // undefined, which becomes 1, so the value shows that the field was really reached.
  const entry = await soon(
    () => document.querySelector<HTMLInputElement>('.qv-field [aria-label="price"]')!.focus() ?? 1,
  );
  expect(entry).toBe(1);
  await userEvent.keyboard("125");
  drawRectangle(); // stays out of a file that is signed already
  expect(await sign(options)).toBeNull();
  // The rectangle was left out of the new file, so the drawing it was made from still has an
  // unsaved change.
  expect([frontDrawing()!.name, isUnsaved(certified)]).toEqual(["plan (signed) (signed).pdf", true]);
  // The first signature certified with 3, under which filling in and signing again are allowed.
  // The second one covers the file as it now stands, so nothing came after it.
  expect(await checked()).toEqual(["valid allowed", "valid unmodified"]);
  await soon(() => expect(document.querySelectorAll(".qv-field[data-signature]")).toHaveLength(1)); // the other is invisible
  await soon(() =>
    expect(document.querySelector<HTMLInputElement>('.qv-field [aria-label="price"]')?.value).toBe("125"),
  );

  drawRectangle();
  // The bytes are taken now, with two signatures in them, and opened further down as a copy. The
  // third signature does not get into them.
  const saved = await engineInFront().savePdfReport();
  expect(saved.breaks).toEqual([]);
  // The given writer only reports success. That is enough for the drawing to count as saved, and
  // no file is written.
  expect(await runSave(frontDrawing()!, async () => ({ ok: true }))).toBe(true);
  expect(await checked()).toEqual(["valid allowed", "valid allowed"]); // there is more in the file than was signed
  expect(await sign(options)).toBeNull(); // what is saved is signed, too
  const { store } = frontDrawing()!;
  // One rectangle is from before the first signature, the other from after the second. The one
  // drawn in between stayed behind in the earlier drawing.
  await soon(() => expect(store.all().map(({ type }) => type)).toEqual(["square", "square"]));
  expect(await checked()).toEqual(["valid allowed", "valid allowed", "valid unmodified"]);
  const copy = (await openBytes(saved.bytes, "copy.pdf"))!;
  await soon(() => expect(copy.store.all().map(({ type }) => type)).toEqual(["square", "square"]));
  expect(await checked()).toEqual(["valid allowed", "valid allowed"]);
  await soon(() =>
    expect(document.querySelector<HTMLInputElement>('.qv-field [aria-label="price"]')?.value).toBe("125"),
  );

  // Back in the original, which has no signature: signing made new files and did not touch it.
  await activate(plan.id);
  expect(await checked()).toEqual([]);
});

test("to certify a form leaves the applicant's field free, and the applicant signs there digitally", {
  timeout: 60_000,
}, async () => {
  await openBytes(testForm({ applicant: { entries: "/FT /Sig" } }), "permit.pdf");
  // Matches the beginning of the label only, as the field's name may be followed by more text.
  const field = () => document.querySelector<HTMLElement>('.qv-field[aria-label^="applicant"]');
  await soon(() => expect(field()).not.toBeNull());
  // The text of the chosen place, or undefined while the dialog is not shown, so that waiting for
  // it also waits for the dialog.
  const place = () =>
    document.querySelector<HTMLSelectElement>('select[aria-label="Signature"]')?.selectedOptions[0]?.text;
  // With certify 2 the dialog proposes an invisible signature although an empty signature field is
  // there. A click on the field itself, further down, proposes that field.
  openSign(null, 2);
  await soon(() => expect(place()).toBe("Invisible"));
  closeSign();
  expect(await sign({ ...(await signer()), certify: 2 })).toBeNull();
  await soon(() => expect(field()).not.toBeNull());
  field()!.click();
  await soon(() => expect(place()).toBe("Field applicant, page 1"));
  closeSign();
});

test("whoever turned a sheet of a certified drawing is asked before signing it again", {
  timeout: 120_000,
}, async () => {
  await openBytes(FORM, "plan.pdf");
  const options = await signer();
  expect(await sign({ ...options, certify: 2 })).toBeNull();
  expect(await rotatePages([1], 90)).toBe(true);
  // Both rounds start from the same turned drawing. Cancelling must therefore leave it in front
  // under its old name, or the second round would not be asked the same question.
  for (const [answer, result, name] of [
    ["Cancel", "Nothing was signed", "plan (signed).pdf"],
    ["Sign anyway", null, "plan (signed) (signed).pdf"],
  ] as const) {
    // Not awaited yet: signing waits for the answer in the dialog, and awaiting it here would stop
    // the test before the click.
    const signing = sign(options);
    await soon(() => expect(document.querySelector("dialog")?.textContent).toContain("does not allow these changes"));
    await page.getByRole("button", { name: answer, exact: true }).click();
    expect([await signing, frontDrawing()!.name]).toEqual([result, name]);
  }
  // The certification reports the turned page as disallowed, although its digest is still valid.
  // The new signature was made after the turn and so finds nothing changed.
  expect(await checked()).toEqual(["valid disallowed", "valid unmodified"]);
});

test("whoever designs a signed form is asked first, and can take it back", { timeout: 120_000 }, async () => {
  await openBytes(FORM, "plan.pdf");
  expect(await sign({ ...(await signer()), certify: 2 })).toBeNull();
  // Fields can be added only once the form of the newly opened signed file has been read.
  await soon(() => expect(formsStore.get().model?.field("price")).toBeTruthy());
  // Under certify 2 a further signature field raises no question, so this call can be awaited
  // directly.
  await addField("signature", 0, { x1: 50, y1: 200, x2: 250, y2: 250 }); // for the next to sign
  await engineInFront().settleBackgroundWork();
  expect(await checked()).toEqual(["valid allowed"]);
  const draw = () => addField("text", 0, { x1: 50, y1: 300, x2: 250, y2: 350 });
  // Cancel comes first and must add nothing. That way the field drawn in the second round still
  // gets the name "Text 1".
  for (const [answer, drawn] of [
    ["Cancel", false],
    ["Change anyway", true],
  ] as const) {
    const drawing = draw();
    await soon(() => expect(document.querySelector("dialog")?.textContent).toContain("This drawing is signed"));
    await page.getByRole("button", { name: answer, exact: true }).click();
    await drawing;
    expect(formsStore.get().model?.field("Text 1") !== null).toBe(drawn);
  }
  await draw(); // without another question
  await engineInFront().settleBackgroundWork();
  expect(await checked()).toEqual(["valid disallowed"]);
  // Three steps back for three fields: the two text fields and the place to sign. After them the
  // signature finds the drawing unmodified again.
  expect([await undo(), await undo(), await undo()]).toEqual([true, true, true]);
  expect(await checked()).toEqual(["valid unmodified"]);
});

test("a place to sign is asked about, too, where a certification allows no changes", { timeout: 60_000 }, async () => {
  await openBytes(FORM, "plan.pdf");
  expect(await sign({ ...(await signer()), certify: 1 })).toBeNull();
  await soon(() => expect(formsStore.get().model?.field("price")).toBeTruthy());
  // Counting shows that no field was added, whatever name a new one would have been given.
  const count = formsStore.get().model!.fields.length;
  // Certify 1 is stricter than the 2 of the test before, where the same field was added without a
  // question.
  const adding = addField("signature", 0, { x1: 50, y1: 200, x2: 250, y2: 250 });
  await soon(() => expect(document.querySelector("dialog")?.textContent).toContain("This drawing is signed"));
  await page.getByRole("button", { name: "Cancel", exact: true }).click();
  await adding;
  expect(formsStore.get().model!.fields).toHaveLength(count);
});

test("a protected copy asks for its password, and only its owner takes the protection off", {
  timeout: 60_000,
}, async () => {
  await openBytes(FORM, "plan.pdf");
  const permissions = { ...DEFAULT_PERMISSIONS, modify: false };
  // The first password only opens the file; the second one gives the rights of its owner.
  const passwords = { openPassword: "open", permissionsPassword: "owner", permissions };
  expect(await saveProtectedCopy(passwords)).toBeNull();
  // Stays pending until the right password is typed, so it is awaited only after the loop.
  const opening = openBytes((await downloads.get("plan (protected).pdf"))!, "locked.pdf");
  for (const typed of ["wrong", "open"]) {
    await soon(() => expect(document.querySelector("dialog")?.textContent).toContain("locked.pdf needs a password"));
    await userEvent.keyboard(`${typed}{Enter}`);
    // The next password may be typed only after the refusal is shown. Before that, the keys could
    // go to a prompt that is still busy with the first one.
    if (typed === "wrong")
      await soon(() => expect(document.querySelector("dialog")?.textContent).toContain("Try again"));
  }
  expect(await opening).not.toBeNull();
  // Opened with the password for reading, so the protection is known but the person is not its
  // owner.
  expect(openProtection()).toEqual({ protected: true, owner: false });
  expect(await saveUnprotectedCopy("open")).toBe("That is not the permissions password.");
  // Naming "owner" as the password of the new copy does not prove ownership of the file that is
  // open, so it is refused as well.
  expect(await saveProtectedCopy(passwords)).toBe("Type the permissions password.");

  // Signing goes through without the owner's password, and the signed drawing is still protected
  // afterwards.
  expect(await sign(await signer())).toBeNull();
  expect(await checked()).toEqual(["valid unmodified"]);
  expect(openProtection().protected).toBe(true);
  expect(await saveUnprotectedCopy("owner")).toBeNull();
  // A map keeps its keys in the order of insertion, so the last key is the newest download. Its
  // name shows the steps taken: signed first, then unprotected.
  expect([...downloads.keys()].at(-1)).toBe("locked (signed) (unprotected).pdf");
});
