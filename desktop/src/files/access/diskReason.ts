import { messageOf } from "@quorvel/core/messageOf";

export const DISK_IS_GONE = "its disk or network drive isn't connected.";

/** The system's codes for a share that broke off, and for a disk that was taken away. */
const GONE: readonly (string | undefined)[] = [
  ...["ENOTCONN", "ECONNRESET", "ECONNABORTED", "ECONNREFUSED", "ESHUTDOWN", "ETIMEDOUT", "ESTALE"],
  ...["EHOSTDOWN", "EHOSTUNREACH", "ENETDOWN", "ENETUNREACH", "ENODEV", "ENXIO", "EREMOTEIO"],
];

/** The end of a sentence about a file that could not be read or written. */
export function diskReason(error: unknown): string {
  const { code } = (error ?? {}) as NodeJS.ErrnoException;
  if (GONE.includes(code)) return DISK_IS_GONE;
  if (code === "EIO") return "its disk or network drive doesn't work as it should.";
  // The system says "ENOENT: no such file or directory, open '/plans/Level 2.pdf'". People read the middle of that.
  return code ? messageOf(error).replace(/^[A-Z\d]+: |, [a-z]+(?: '.*')?$/g, "") : messageOf(error);
}
