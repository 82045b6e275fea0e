import type { SavingOperations } from "@app/state/engine-access/operations/saving";
import { decryptWithHandler, encryptCopy, encryptedUpdate } from "@quorvel/pdf/security/document-security";
import type { Adapter } from "../../engine/adapter";

type ProtectionOperations = Pick<SavingOperations, "protection" | "lockBytes" | "lockUpdate" | "signedBytes">;

/** The protection of the drawing in front, for those that write its file themselves. */
export function protectionOperations({ state }: Adapter): ProtectionOperations {
  const locked = () => {
    const { lock = null, disk = null } = state.doc?.drawing ?? {};
    return lock && disk && { lock, disk };
  };
  return {
    protection: () => state.doc?.drawing.lock ?? null,
    async lockBytes(bytes) {
      const lock = state.doc?.drawing.lock;
      return lock ? encryptCopy(bytes, lock) : bytes;
    },
    lockUpdate() {
      const file = locked();
      return file && (async (plain) => encryptedUpdate(file.disk.bytes, file.disk.plain, plain, file.lock));
    },
    signedBytes() {
      const file = locked();
      if (!file) return null;
      const { lock, disk } = file;
      return {
        bytes: disk.bytes,
        plain: disk.plain,
        unlock: async (bytes) => decryptWithHandler(bytes, lock),
        update: async (plainBase, plain) => encryptedUpdate(disk.bytes, plainBase, plain, lock),
        updateOn: async (base, plainBase, plain) => encryptedUpdate(base, plainBase, plain, lock),
      };
    },
  };
}
