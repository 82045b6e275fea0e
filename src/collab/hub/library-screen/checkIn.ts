import { bytesForOthers } from "@app/drawings/exporting/presentFiles";
import type { Project } from "@app/model/hub/project";
import { isPdfFile } from "@app/model/pdfFiles";
import { hubStore } from "@app/state/hubStore";
import { sameBytes } from "@quorvel/core/bytes";
import { readItemBlob, writeItemBlob } from "../../library/store/itemFiles";
import type { LibraryItem } from "../../library/store/libraryItems";
import { updateProject } from "../../library/store/libraryLists";
import { markedUpFile } from "../../library/store/markedUpFile";
import { replaceWithVersion } from "../../library/store/newVersions";
import { library } from "../../library/store/opened";
import { checkInFile, revisionHistory } from "../../projects/projectModel";

/** Ends a check-out with a new revision: of the file as it is, with its markups, or of another version. Gives its number. */
export async function checkIn(
  projectId: string,
  { id }: LibraryItem,
  comment: string,
  version: File | null,
): Promise<number> {
  const actor = hubStore.get().profile.email;
  const item = await library().newest(id);
  if (version && !isPdfFile(version)) throw new Error("Only PDF drawings can be checked in.");
  const current = await library().read(id);
  const bytes = version ? await bytesForOthers(version) : await markedUpFile(item, { contents: current });
  const change = (project: Project, first: string, next: string) => {
    const firstUpload = { author: project.owner, date: item.created, blobKey: first, size: current.length };
    const revision = { comment, blobKey: next, size: bytes.length };
    return checkInFile(project, actor, id, revision, new Date(), firstUpload);
  };
  // Nothing is written for somebody who no longer has it checked out.
  const project = await updateProject(projectId, (newest) => newest);
  change(project, "", "");
  const count = revisionHistory(project, id).length;
  const first = count === 0 ? await keepFirstUpload(id, current) : "";
  const number = Math.max(2, count + 1);
  const next = await writeItemBlob(id, number, bytes);
  if (version) await replaceWithVersion(item, bytes);
  await updateProject(projectId, (newest) => change(newest, first, next));
  return number;
}

/**
 * Gives the key to read it by. A check-in that broke off may have replaced the file by its new version already: then the
 * first upload is only kept here.
 */
async function keepFirstUpload(id: string, current: Uint8Array): Promise<string> {
  const [first, next] = [`${id}@1`, await readItemBlob(`${id}@2`)];
  const isReplaced = next !== null && sameBytes(next, current) && (await readItemBlob(first)) !== null;
  return isReplaced ? first : writeItemBlob(id, 1, current);
}
