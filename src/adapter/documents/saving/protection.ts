/*
 * Encrypts, decrypts and continues the file of the drawing in front. Each operation looks the
 * drawing up when it is called, but the functions that lockUpdate and signedBytes hand out keep
 * the lock and disk bytes found at that moment.
 */
import type { SavingOperations } from "@app/state/engine-access/operations/saving";
import type { Adapter } from "../../engine/adapter";
import { decryptFile, encryptFile, updateEncryptedFile } from "../file-work/fileWork";
import { fileWithTrueClaims } from "./writers";

type ProtectionOperations = Pick<SavingOperations, "protection" | "lockBytes" | "lockUpdate" | "signedBytes">;

/** The protection of the drawing in front, for those that write its file themselves. */
export function protectionOperations({ state }: Adapter): ProtectionOperations {
  const locked = () => {
    const { lock = null, disk = null } = state.doc?.drawing ?? {};
    // A lock without the bytes on the disk isn't enough: the callers then give null as well.
    return lock && disk && { lock, disk };
  };
  return {
    protection: () => state.doc?.drawing.lock ?? null,
    async lockBytes(bytes, otherLock) {
      if (otherLock) return encryptFile(bytes, otherLock);
      const drawing = state.doc?.drawing;
      // Claims are checked on the plain bytes, so this has to come before the encryption. A lock
      // that is passed in skips the check.
      const copy = drawing ? await fileWithTrueClaims(bytes, drawing) : bytes;
      return drawing?.lock ? encryptFile(copy, drawing.lock) : copy;
    },
    lockUpdate() {
      const file = locked();
      return file && ((plain) => updateEncryptedFile(file.disk.bytes, file.disk.plain, plain, file.lock));
    },
    signedBytes() {
      const file = locked();
      if (!file) return null;
      const { lock, disk } = file;
      return {
        bytes: disk.bytes,
        plain: disk.plain,
        unlock: (bytes) => decryptFile(bytes, lock),
        update: (plainBase, plain) => updateEncryptedFile(disk.bytes, plainBase, plain, lock),
        updateOn: (base, plainBase, plain) => updateEncryptedFile(base, plainBase, plain, lock),
      };
    },
  };
}
