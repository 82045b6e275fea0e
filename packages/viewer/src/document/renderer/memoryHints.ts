import { transportOf } from "./innerState";
import type { RendererDocument } from "./rendererLibrary";

const CHUNK_BUDGET_MESSAGE = "QuorvelChunkBudget";
const IMAGE_AREA_MESSAGE = "QuorvelImageArea";

/** Tells the parsing worker how many bytes of the file it may keep. False when it can't be told. */
export function sendChunkBudget(document: RendererDocument, bytes: number): boolean {
  return sendHint(document, CHUNK_BUDGET_MESSAGE, { bytes });
}

/** Tells the parsing worker how large a decoded picture the renders in flight need, in bytes. False when it can't be told. */
export function sendImageArea(document: RendererDocument, area: number): boolean {
  return sendHint(document, IMAGE_AREA_MESSAGE, { area });
}

export function isMemoryHint(message: unknown): boolean {
  const action = (message as { action?: unknown } | null)?.action;
  return action === CHUNK_BUDGET_MESSAGE || action === IMAGE_AREA_MESSAGE;
}

function sendHint(document: RendererDocument, name: string, data: unknown): boolean {
  const transport = transportOf(document);
  if (!transport?.messageHandler || transport.destroyed) return false;
  try {
    transport.messageHandler.send(name, data);
    return true;
  } catch {
    return false;
  }
}
