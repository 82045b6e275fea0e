import { showToast } from "@app/state/app-store";
import { messageOf } from "@quorvel/core/messageOf";

/** For start-up. From then on drawings can be saved to the library, whether or not the person has looked at it. */
export function offerLibrary(): void {
  import("./store/openLibrary")
    .then(({ openLibrary }) => openLibrary())
    .catch((error) => showToast(`The library could not open: ${messageOf(error)}`, "error"));
}
