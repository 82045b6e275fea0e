import { wait } from "@quorvel/core/events/wait";
import type { RendererDocument } from "../renderer/rendererLibrary";

const MAX_READ_BYTES = 67_108_864;

export interface WholeReadOptions {
  readonly maxReadBytes?: number;
  /** When it is known from elsewhere. */
  readonly fileLength?: number;
}

/** The whole file from the renderer, when it is known to be short enough; null otherwise. */
export async function readWholeBytes(
  document: Pick<RendererDocument, "getData" | "getDownloadInfo">,
  { maxReadBytes = MAX_READ_BYTES, fileLength = 0 }: WholeReadOptions = {},
): Promise<Uint8Array | null> {
  if (!(maxReadBytes > 0) || typeof document.getData !== "function") return null;
  try {
    const length = fileLength > 0 ? fileLength : await lengthKnownNow(document);
    if (!(length > 0) || length > maxReadBytes) return null;
    const bytes = await document.getData();
    return bytes.length > 0 && bytes.length <= maxReadBytes ? bytes : null;
  } catch {
    return null;
  }
}

/** The renderer tells the length once the whole file was loaded, which may be never: its answer isn't waited for. */
async function lengthKnownNow(document: Pick<RendererDocument, "getDownloadInfo">): Promise<number> {
  const info = await Promise.race([document.getDownloadInfo(), wait(0)]);
  return info?.length ?? 0;
}
