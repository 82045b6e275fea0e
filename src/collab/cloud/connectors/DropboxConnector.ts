/*
 * Browses, reads and writes files in Dropbox, with one client for folder listings and another for
 * file contents. Listings send their arguments as a JSON body, while downloads and uploads carry
 * them in a header, because an upload's body is the file itself. Folder ids are paths, so a write
 * can append the file's name to one.
 */
import { DROPBOX_API, DROPBOX_CONTENT } from "../serviceAddresses";
import type { CloudConnector, CloudEntry } from "./cloudConnector";
import { inOrder, requirePlainName } from "./cloudEntries";
import type { Http } from "./http";
import { fileSizeIn, memberText, ServiceApi, type ServiceRecord } from "./ServiceApi";

const MAX_PAGES = 22;

/** Folders are named by their paths, files by their ids. */
export class DropboxConnector implements CloudConnector {
  readonly service = "dropbox";
  readonly #api: ServiceApi;
  readonly #contents: ServiceApi;

  constructor(http: Http) {
    this.#api = new ServiceApi("Dropbox", DROPBOX_API, http);
    this.#contents = new ServiceApi("Dropbox", DROPBOX_CONTENT, http);
  }

  canWriteAt(): boolean {
    return true;
  }

  async list(folderId: string | null): Promise<readonly CloudEntry[]> {
    const found: ServiceRecord[] = [];
    let answer = await this.#api.record("/files/list_folder", { json: { path: folderId ?? "", limit: 2000 } });
    // The first answer counts as page 1, so at most 22 requests are made. Each further one needs
    // the cursor of the answer before it, so they can't run side by side.
    for (let page = 1; ; page++) {
      found.push(...this.#api.listIn(answer, "entries"));
      if (!answer.has_more || page === MAX_PAGES) break;
      answer = await this.#api.record("/files/list_folder/continue", { json: { cursor: answer.cursor } });
    }
    return inOrder(found.filter((item) => item[".tag"] !== "deleted").map(entryOf));
  }

  async read(fileId: string): Promise<Uint8Array> {
    const answer = await this.#contents.ask("/files/download", { method: "POST", headers: argument({ path: fileId }) });
    return answer.bytes();
  }

  async write(folderId: string | null, name: string, bytes: Uint8Array): Promise<CloudEntry> {
    // The top is an empty path, which gives "/plan.pdf"; a folder "/Plans" gives
    // "/Plans/plan.pdf".
    const path = `${folderId ?? ""}/${requirePlainName(name)}`;
    const headers = {
      "Content-Type": "application/octet-stream",
      ...argument({ path, mode: "add", autorename: true }), // the service gives another name rather than replace a file
    };
    return entryOf({ name, ...(await this.#contents.record("/files/upload", { headers, body: bytes })) });
  }
}

/** Headers hold plain characters only. */
function argument(value: object): Readonly<Record<string, string>> {
  const escaped = (character: string) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`;
  return { "Dropbox-API-Arg": JSON.stringify(value).replace(/[\u007f-\uffff]/g, escaped) };
}

function entryOf(item: ServiceRecord): CloudEntry {
  const isFolder = item[".tag"] === "folder";
  return {
    id: isFolder ? memberText(item, "path_display", "path_lower", "id") : memberText(item, "id"),
    name: memberText(item, "name"),
    kind: isFolder ? "folder" : "file",
    size: fileSizeIn(item),
    modified: memberText(item, "server_modified") || undefined,
  };
}
