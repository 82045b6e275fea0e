/*
 * Browses, reads and writes files in OneDrive and SharePoint through Microsoft Graph, with one
 * class for both. Folder ids tell what kind of place they name, and each is parsed into a Place
 * before a request path is built from it. OneDrive starts in the person's own drive; SharePoint
 * starts with sites, then their document libraries, then items. Lists follow the service's links
 * from page to page. Writes take one request or a series of slices, depending on the size.
 */
import { pathSegment } from "../../pathSegment";
import { GRAPH_API } from "../serviceAddresses";
import type { CloudConnector, CloudEntry } from "./cloudConnector";
import { inOrder, requirePlainName } from "./cloudEntries";
import type { Http } from "./http";
import { fileSizeIn, memberText, recordIn, ServiceApi, type ServiceRecord } from "./ServiceApi";

const MAX_ENTRIES = 5000;
const MAX_PAGES = 1000;
const MAX_SIMPLE_UPLOAD = 4 * 1024 * 1024;
/**
 * Graph wants slices, except the last, in multiples of 320 KiB; this is 16 of them.
 */
const SLICE = 5 * 1024 * 1024;
/** The service gives a file another name rather than replace one. */
const RENAME = "@microsoft.graph.conflictBehavior";

/** A site has drives, which are its document libraries, and a drive has items. */
type Place =
  | { readonly kind: "site"; readonly site: string }
  | { readonly kind: "drive"; readonly drive: string }
  | { readonly kind: "item"; readonly drive: string; readonly item: string };

export class GraphConnector implements CloudConnector {
  readonly #api: ServiceApi;
  /**
   * Kept after the first answer, so that later listings and writes at the top need no request for
   * it.
   */
  #ownDrive: string | null = null;

  constructor(
    readonly service: "onedrive" | "sharepoint",
    http: Http,
    /** Finds sites that the person doesn't follow. */
    private readonly siteSearch = "",
  ) {
    this.#api = new ServiceApi("Microsoft Graph", GRAPH_API, http);
  }

  canWriteAt(folderId: string | null): boolean {
    // Neither SharePoint's top nor a site holds files, only sites and libraries. This must agree
    // with the check in write, which throws for the same places.
    return this.service === "onedrive" || (folderId !== null && !folderId.startsWith("site:"));
  }

  async list(folderId: string | null): Promise<readonly CloudEntry[]> {
    return inOrder(await this.#entriesIn(folderId));
  }

  async #entriesIn(folderId: string | null): Promise<readonly CloudEntry[]> {
    if (folderId === null) {
      if (this.service === "sharepoint") return this.#sites();
      const drive = await this.#driveOfPerson();
      return this.#children("/me/drive/root", drive);
    }
    const place = placeOf(folderId);
    if (place.kind !== "site") return this.#children(pathOf(place), place.drive);
    const drives = await this.#pages(`/sites/${pathSegment(place.site)}/drives`);
    return drives.map((drive) => ({
      id: `drive:${memberText(drive, "id")}`,
      name: memberText(drive, "name"),
      kind: "folder",
      modified: memberText(drive, "lastModifiedDateTime") || undefined,
    }));
  }

  async #sites(): Promise<readonly CloudEntry[]> {
    const followed = await this.#pages("/me/followedSites");
    // An empty search text stays "", and the search request is then skipped.
    const search = this.siteSearch && `/sites?search=${encodeURIComponent(this.siteSearch)}`;
    const found = search ? await this.#pages(search) : [];
    // A site that is both found and followed appears once. The Map keeps the later record for an
    // id, so the followed one wins.
    const byId = new Map([...found, ...followed].map((site) => [memberText(site, "id"), site]));
    return Array.from(byId, ([id, site]) => ({
      id: `site:${id}`,
      name: memberText(site, "displayName", "name"),
      kind: "folder",
    }));
  }

  async #driveOfPerson(): Promise<string> {
    this.#ownDrive ??= memberText(await this.#api.record("/me/drive"), "id");
    return this.#ownDrive;
  }

  async #children(folder: string, drive: string): Promise<readonly CloudEntry[]> {
    const items = await this.#pages(`${folder}/children?$top=200`);
    return items.map((item) => entryOf(item, drive));
  }

  async #pages(first: string): Promise<readonly ServiceRecord[]> {
    const found: ServiceRecord[] = [];
    let next = first;
    // The limit is checked before a page is fetched, so the last page may carry the list past
    // 5000. With full pages of 200, 25 requests reach it. A missing link gives "", which also ends
    // the loop.
    for (let page = 0; next && page < MAX_PAGES && found.length < MAX_ENTRIES; page++) {
      const answer = await this.#api.record(next);
      found.push(...this.#api.listIn(answer, "value"));
      next = memberText(answer, "@odata.nextLink");
    }
    return found;
  }

  async read(fileId: string): Promise<Uint8Array> {
    const place = placeOf(fileId);
    if (place.kind !== "item") throw new Error(NO_ITEM);
    return (await this.#api.ask(`${pathOf(place)}/content`)).bytes();
  }

  async write(folderId: string | null, name: string, bytes: Uint8Array): Promise<CloudEntry> {
    const place = folderId === null ? null : placeOf(folderId);
    if (place?.kind === "site" || (!place && this.service === "sharepoint")) {
      throw new Error("Choose a document library first.");
    }
    const drive = place ? place.drive : await this.#driveOfPerson();
    const folder = place ? pathOf(place) : "/me/drive/root";
    // The colons enclose a path relative to the folder, so that an action can follow it, as in
    // "/me/drive/root:/plan.pdf:/content". A slash in the name would lead to another folder, hence
    // the check.
    const target = `${folder}:/${pathSegment(requirePlainName(name))}:`;
    // Exactly 4 MiB still goes in one request; one byte more takes an upload session.
    const written = bytes.length > MAX_SIMPLE_UPLOAD ? this.#uploadSlices(target, bytes) : this.#upload(target, bytes);
    return entryOf({ name, ...(await written) }, drive);
  }

  #upload(target: string, bytes: Uint8Array): Promise<ServiceRecord> {
    const headers = { "Content-Type": "application/pdf" };
    return this.#api.record(`${target}/content?${RENAME}=rename`, { method: "PUT", headers, body: bytes });
  }

  async #uploadSlices(target: string, bytes: Uint8Array): Promise<ServiceRecord> {
    const session = await this.#api.record(`${target}/createUploadSession`, { json: { item: { [RENAME]: "rename" } } });
    // A file of 12 MiB goes as 0 to 5, 5 to 10 and 10 to 12 MiB, one after the other. The header's
    // last byte is inclusive, hence end - 1.
    for (let start = 0; start < bytes.length; start += SLICE) {
      const end = Math.min(start + SLICE, bytes.length);
      // The session's address carries its own permission, so the slices go there without the
      // person's sign-in.
      const answer = await this.#api.askOpen(session.uploadUrl, {
        method: "PUT",
        headers: { "Content-Range": `bytes ${start}-${end - 1}/${bytes.length}` },
        body: bytes.subarray(start, end),
      });
      // Only the answer to the last slice can hold the finished file's record. If it has another
      // status, the loop ends and the error below is thrown.
      if (end === bytes.length && (answer.status === 200 || answer.status === 201)) return this.#api.recordOf(answer);
    }
    throw new Error("The upload did not finish.");
  }
}

const NO_ITEM = "Not a file or folder id.";

function placeOf(id: string): Place {
  // An id of another form leaves kind undefined and reaches the error. So do "item:d", which lacks
  // its second part, and "drive:d:x", which has one too many.
  const [, kind, first = "", second] = /^(site|drive|item):([^:]+)(?::([^:]+))?$/.exec(id) ?? [];
  if (kind === "item" && second) return { kind, drive: first, item: second };
  if (kind === "drive" && !second) return { kind, drive: first };
  if (kind === "site" && !second) return { kind, site: first };
  throw new Error(NO_ITEM);
}

function pathOf(place: Exclude<Place, { kind: "site" }>): string {
  const drive = `/drives/${pathSegment(place.drive)}`;
  return place.kind === "drive" ? `${drive}/root` : `${drive}/items/${pathSegment(place.item)}`;
}

function entryOf(item: ServiceRecord, drive: string): CloudEntry {
  // An item may lie in another drive than the one listed. Its id must name that drive, or a later
  // read would look in the wrong place.
  const itsDrive = memberText(recordIn(item, "parentReference"), "driveId") || drive;
  return {
    id: `item:${itsDrive}:${memberText(item, "id")}`,
    name: memberText(item, "name"),
    kind: item.folder ? "folder" : "file",
    size: fileSizeIn(item),
    modified: memberText(item, "lastModifiedDateTime") || undefined,
  };
}
