/*
 * Encrypts a file of more than 20 MB in real workers, which a stubbed global counts, and decrypts
 * the copies to compare them with the plain bytes. Then a worker that fails at once takes their
 * place, and the work has to succeed on the page.
 */
import { sameBytes } from "@quorvel/core/bytes";
import { testForm } from "@quorvel/forms/fields/testForm";
import { loadPdfAsIs, savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { decryptWithHandler, decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { expect, onTestFinished, test, vi } from "vitest";
import { encryptFile, updateEncryptedFile } from "./fileWork";

test("a big protected file is encrypted beside the page, which goes on", { timeout: 60_000 }, async () => {
  const document = await loadPdfAsIs(testForm({ price: { entries: "/FT /Tx" } }));
  // Random bytes hardly compress, so 320 parts of 65,536 stay well above the size from which a
  // worker is used. That length is also the most that one call may fill.
  const picture = crypto.getRandomValues(new Uint8Array(65_536));
  for (let part = 0; part < 320; part++) document.context.register(document.context.stream(picture.slice()));
  const stored = protectWithPasswords(await savePdfAsIs(document), { openPassword: "open" });
  const opened = decryptWithPassword(stored, "open");
  if (opened.status !== "unlocked") expect.fail(opened.status);
  const { bytes: plain, lock } = opened;
  const isPlain = (copy: Uint8Array) => sameBytes(decryptWithHandler(copy, lock)!, plain);
  let workers = 0;
  const CountedWorker = class extends Worker {
    constructor(...given: ConstructorParameters<typeof Worker>) {
      super(...given);
      workers++;
    }
  };
  vi.stubGlobal("Worker", CountedWorker);
  onTestFinished(() => void vi.unstubAllGlobals());

  // Both share a lock, so the second waits for the first, yet each starts a worker of its own.
  const copies = await Promise.all([encryptFile(plain, lock), encryptFile(plain, lock)]);
  for (const copy of copies) expect(isPlain(copy)).toBe(true);
  expect(workers).toBe(2);
  expect((await updateEncryptedFile(stored, plain, plain, lock)) === stored).toBe(true);

  // The worker can't be fetched when the page's server is gone.
  const LostWorker = class {
    onerror = () => {};
    /**
     * Looks the handler up on sending, so one that was set after construction is called.
     */
    postMessage = () => this.onerror();
    terminate() {}
  };
  vi.stubGlobal("Worker", LostWorker);
  expect(isPlain(await encryptFile(plain, lock))).toBe(true);
});
