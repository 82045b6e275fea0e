import type { Drawing } from "@app/state/drawing";
import { currentAdapter } from "@app/state/engine-access";
import { draftKeyForOpening } from "../save-state";
import { type OpenRequest, openInTurn } from "./openInTurn";

/** Opens a file's bytes in a new tab; null when that failed, which the page shows. */
export function openBytes(bytes: Uint8Array, name: string, request: OpenRequest = {}): Promise<Drawing | null> {
  const { token, seen } = request;
  return openInTurn(name, request, async (turn, signal) => {
    const draftKey = await draftKeyForOpening(name, bytes);
    return currentAdapter().open(bytes, name, turn, { token, seen, draftKey, signal });
  });
}
