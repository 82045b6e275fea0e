/*
 * Browses, reads and writes files in Egnyte, whose address depends on the customer's domain. The
 * top is a fixed pair of folders that needs no request and takes no files. Below it every id is a
 * path, encoded piece by piece before it goes into an address. A write lists its folder first, to
 * choose a free name.
 */
import { pathSegment } from "../../pathSegment";
import { EGNYTE_API_PATH, egnyteAddress } from "../serviceAddresses";
import type { CloudConnector, CloudEntry } from "./cloudConnector";
import { freeFileName, inOrder, requirePlainName } from "./cloudEntries";
import type { Http } from "./http";
import { fileSizeIn, memberText, ServiceApi, type ServiceRecord } from "./ServiceApi";

const TOP: readonly CloudEntry[] = [
  { id: "/Private", name: "Private", kind: "folder" },
  { id: "/Shared", name: "Shared", kind: "folder" },
];

/** Ids are paths. */
export class EgnyteConnector implements CloudConnector {
  readonly service = "egnyte";
  readonly #api: ServiceApi;

  constructor(http: Http, domain: string) {
    this.#api = new ServiceApi("Egnyte", egnyteAddress(domain) + EGNYTE_API_PATH, http);
  }

  canWriteAt(folderId: string | null): boolean {
    return folderId !== null;
  }

  async list(folderId: string | null): Promise<readonly CloudEntry[]> {
    if (folderId === null) return TOP;
    const answer = await this.#api.record(`/fs${encodedPath(folderId)}?list_content=true`);
    // Where there are none of a kind, the service leaves their list out.
    const { folders = [], files = [] } = answer;
    return inOrder([
      ...this.#api.listOf(folders).map((folder) => entryOf(folder, "folder")),
      ...this.#api.listOf(files).map((file) => entryOf(file, "file")),
    ]);
  }

  async read(fileId: string): Promise<Uint8Array> {
    return (await this.#api.ask(`/fs-content${encodedPath(fileId)}`)).bytes();
  }

  async write(folderId: string | null, name: string, bytes: Uint8Array): Promise<CloudEntry> {
    if (folderId === null) throw new Error("Choose Shared or Private first.");
    // Names are compared with the folder's present content, so a file that appears between this
    // listing and the upload isn't noticed here.
    const taken = (await this.list(folderId)).map((entry) => entry.name);
    const free = freeFileName(requirePlainName(name), taken);
    const id = `${folderId}/${free}`;
    const headers = { "Content-Type": "application/octet-stream" };
    await this.#api.ask(`/fs-content${encodedPath(id)}`, { method: "POST", headers, body: bytes });
    // The upload's answer isn't read: the entry tells what was sent, with the time of this
    // computer's clock.
    return { id, name: free, kind: "file", size: bytes.length, modified: new Date().toISOString() };
  }
}

function encodedPath(path: string): string {
  // The leading slash goes first, or the split would begin with an empty piece. The slashes
  // between folders stay separators, as only the pieces are encoded: "/Shared/Plans" becomes
  // "Shared" and "Plans" and is joined again.
  return `/${path.replace(/^\//, "").split("/").map(pathSegment).join("/")}`;
}

function entryOf(item: ServiceRecord, kind: CloudEntry["kind"]): CloudEntry {
  // A missing date gives "", which parses to NaN. It must be caught below, because toISOString
  // throws for an invalid date.
  const modified = Date.parse(memberText(item, "last_modified"));
  return {
    id: memberText(item, "path"),
    name: memberText(item, "name"),
    kind,
    size: fileSizeIn(item),
    modified: Number.isNaN(modified) ? undefined : new Date(modified).toISOString(),
  };
}
