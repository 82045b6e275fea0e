/*
 * Browses, reads and writes files in Box through two clients: one for folders and downloads, one
 * for the separate upload address. A null folder id becomes folder "0", both when listing and when
 * writing. A write first lists the folder to find a name that is free there, then uploads under
 * it. Entries from a listing and from an upload are made by the same function.
 */
import { pathSegment } from "../../pathSegment";
import { BOX_API, BOX_UPLOAD } from "../serviceAddresses";
import type { CloudConnector, CloudEntry } from "./cloudConnector";
import { freeFileName, inOrder, pdfBlob } from "./cloudEntries";
import type { Http } from "./http";
import { fileSizeIn, memberText, ServiceApi, type ServiceRecord } from "./ServiceApi";

const TOP = "0";
const PAGE = 1000;
const MAX_ENTRIES = 10_000;

export class BoxConnector implements CloudConnector {
  readonly service = "box";
  readonly #api: ServiceApi;
  readonly #uploads: ServiceApi;

  constructor(http: Http) {
    this.#api = new ServiceApi("Box", BOX_API, http);
    this.#uploads = new ServiceApi("Box", BOX_UPLOAD, http);
  }

  canWriteAt(): boolean {
    return true;
  }

  async list(folderId: string | null): Promise<readonly CloudEntry[]> {
    const items = `/folders/${pathSegment(folderId ?? TOP)}/items?fields=id,type,name,size,modified_at&limit=${PAGE}`;
    const found: ServiceRecord[] = [];
    // Offsets run from 0 to 9000, so at most ten requests are made and a folder shows no more than
    // 10,000 items.
    for (let offset = 0; offset < MAX_ENTRIES; offset += PAGE) {
      const answer = await this.#api.record(`${items}&offset=${offset}`);
      const page = this.#api.listIn(answer, "entries");
      found.push(...page);
      // With 1500 items the second page gives 1000 + 500 and ends the loop. Without a total_count
      // the comparison is with NaN and false, so only an empty page ends it.
      if (page.length === 0 || offset + page.length >= Number(answer.total_count)) break;
    }
    return inOrder(found.filter(({ type }) => type !== "web_link").map(entryOf));
  }

  async read(fileId: string): Promise<Uint8Array> {
    return (await this.#api.ask(`/files/${pathSegment(fileId)}/content`)).bytes();
  }

  /** Should somebody else take the free name meanwhile, Box refuses the file. */
  async write(folderId: string | null, name: string, bytes: Uint8Array): Promise<CloudEntry> {
    const taken = (await this.list(folderId)).map((entry) => entry.name);
    const free = freeFileName(name, taken);
    const form = new FormData();
    form.append("attributes", JSON.stringify({ name: free, parent: { id: folderId ?? TOP } }));
    form.append("file", pdfBlob(bytes), free);
    const answer = await this.#uploads.record("/files/content", { body: form });
    const [written] = this.#uploads.listIn(answer, "entries");
    // What Box tells wins over the name and type given here, which only fill gaps.
    return entryOf({ name: free, type: "file", ...written });
  }
}

function entryOf(item: ServiceRecord): CloudEntry {
  return {
    id: memberText(item, "id"),
    name: memberText(item, "name"),
    kind: item.type === "folder" ? "folder" : "file",
    size: fileSizeIn(item),
    modified: memberText(item, "modified_at") || undefined,
  };
}
