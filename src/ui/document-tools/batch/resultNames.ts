import { folderFileName } from "@app/commands/document-tools/batch-runner";
import { uniqueName } from "@app/model/uniqueName";

/** Names that can stand in one archive: inputs of one name may come from several folders. */
export function resultNames(names: readonly string[]): string[] {
  const taken = new Set<string>();
  return names.map((name) => uniqueName(folderFileName(name), taken));
}
