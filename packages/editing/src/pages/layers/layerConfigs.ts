import { notBuilt } from "@quorvel/core/notBuilt";

/** Makes exactly these layers hidden in the file, by their ids. The very bytes when they are that already. */
export const applyLayerVisibility: (
  bytes: Uint8Array,
  hidden: ReadonlySet<string>,
) => Promise<{ readonly bytes: Uint8Array; readonly changed: boolean }> = notBuilt;
