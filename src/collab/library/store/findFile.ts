import { wait } from "@quorvel/core/events/wait";
import { mayHaveSharedProjects, refreshSharedProjects } from "../shared-spaces/sharedProjects";
import type { LibraryItem } from "./libraryItems";
import { library } from "./opened";

/** Nobody waits longer for a server that hangs: a save, for example. */
const PATIENCE_MS = 10_000;

/**
 * Null for a file that is gone. One that has come into a shared project is known only once the project's server has told of
 * it: it is asked before a file counts as gone.
 */
export async function findFile(id: string): Promise<LibraryItem | null> {
  const known = await library().find(id);
  if (known || !mayHaveSharedProjects()) return known;
  await Promise.race([refreshSharedProjects(), wait(PATIENCE_MS)]);
  await library().recent(); // asks for all
  return library().find(id);
}
