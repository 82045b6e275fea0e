import "@quorvel/viewer/document/renderer/answers-ahead/builtins";
import type { ReadDrawn } from "@quorvel/pdf/objects/drawnObjects";
import { rendererReading } from "@quorvel/viewer/document/renderer/object-reading/rendererReading";
import { checkSignatures } from "../verification/signature-check/checkSignatures";
import type { SignatureCheckOptions, SignatureChecks } from "../verification/signature-check/signatureCheck";

/** What the application gives the check, in Node. */
export const readDrawn: ReadDrawn = async (bytes, key) => {
  const { WorkerMessageHandler } = await import("pdfjs-dist/build/pdf.worker.min.mjs"); // after `builtins`, bundled or not
  return rendererReading(bytes, WorkerMessageHandler, key);
};

/** Checks the signatures of a file as the application does. */
export function checkAsDrawn(
  bytes: Uint8Array,
  options: Omit<SignatureCheckOptions, "readDrawn">,
): Promise<SignatureChecks> {
  return checkSignatures(bytes, { readDrawn, ...options });
}
