/*
 * Lets the user browse Autodesk's hubs, projects and folders, read files from there, and get the
 * sheets of a building model as PDFs. Ids carry what the next request needs, so listing keeps no
 * state: each entry's id is built from its parent's and taken apart again when it is opened.
 * Reading and sheets both begin with the newest version of an item. Sheets then go through a
 * manifest, which is asked for again and again until the service has finished, and whose tree is
 * searched for PDFs.
 */
import { pathSegment } from "../../pathSegment";
import { AUTODESK_API } from "../serviceAddresses";
import { urlBase64 } from "../urlBase64";
import { type CloudConnector, type CloudEntry, HttpError } from "./cloudConnector";
import { inOrder } from "./cloudEntries";
import type { Http } from "./http";
import { fileSizeIn, memberText, recordIn, ServiceApi, type ServiceRecord } from "./ServiceApi";

/**
 * The name is ready to be a file name: it ends in ".pdf" and has no characters that file systems
 * refuse.
 */
export interface ModelSheet {
  readonly name: string;
  readonly bytes: Uint8Array;
}

/**
 * Ends a listing whose next links never stop; entries after the fiftieth answer are left out.
 */
const MAX_PAGES = 50;
const MODELS = "/modelderivative/v2/designdata";

/**
 * Building models and drawings. Ids are "hub:<hub>", "project:<hub>:<project>", "folder:<project>:<folder>" and
 * "item:<project>:<item>"; folders and items have colons of their own.
 */
export class AutodeskConnector implements CloudConnector {
  readonly service = "autodesk";
  readonly #api: ServiceApi;

  constructor(http: Http) {
    this.#api = new ServiceApi("Autodesk", AUTODESK_API, http);
  }

  // ---- Folders and files

  async list(folderId: string | null): Promise<readonly CloudEntry[]> {
    return inOrder(await this.#entriesIn(folderId));
  }

  async #entriesIn(folderId: string | null): Promise<readonly CloudEntry[]> {
    if (folderId === null) {
      return (await this.#pages("/project/v1/hubs")).map((hub) => entryOf(hub, "folder", "hub"));
    }
    // A project is asked for through its hub and a folder through its project, so the first part
    // is the parent's id and the rest its own.
    const [kind, first, rest] = partsOf(folderId);
    if (kind === "hub") {
      const projects = await this.#pages(`/project/v1/hubs/${pathSegment(first)}/projects`);
      return projects.map((project) => entryOf(project, "folder", `project:${first}`));
    }
    if (kind === "project") {
      const project = `/project/v1/hubs/${pathSegment(first)}/projects/${pathSegment(rest)}`;
      return (await this.#pages(`${project}/topFolders`)).map((one) => entryOf(one, "folder", `folder:${rest}`));
    }
    // Items, and ids that don't parse, have nothing inside.
    if (kind !== "folder") return [];
    const contents = await this.#pages(`/data/v1/projects/${pathSegment(first)}/folders/${pathSegment(rest)}/contents`);
    return contents.map((one) =>
      one.type === "folders" ? entryOf(one, "folder", `folder:${first}`) : entryOf(one, "file", `item:${first}`),
    );
  }

  /**
   * Follows the service's next links and gathers the "data" of each answer. The first address is a
   * path from here, the later ones are taken as the service gives them.
   */
  async #pages(first: string): Promise<readonly ServiceRecord[]> {
    const found: ServiceRecord[] = [];
    let next = first;
    for (let page = 0; next && page < MAX_PAGES; page++) {
      const answer = await this.#api.record(next);
      found.push(...this.#api.listIn(answer, "data"));
      next = memberText(recordIn(recordIn(answer, "links"), "next"), "href");
    }
    return found;
  }

  /**
   * Takes three requests: the newest version for the place of its file, that place for a signed
   * address, and the address for the bytes.
   */
  async read(fileId: string): Promise<Uint8Array> {
    const { storage } = await this.tip(fileId);
    if (!storage) throw new Error("Autodesk: that item has no downloadable file.");
    // The link may end in a query, which has to go before the path can be extended.
    const { url } = await this.#api.record(`${storage.replace(/\?.*$/, "")}/signeds3download`);
    return (await this.#api.askOpen(url)).bytes();
  }

  canWriteAt(folderId: string | null): boolean {
    return folderId?.startsWith("folder:") ?? false;
  }

  write(): Promise<CloudEntry> {
    const advice = "import the sheets, mark them up and share them from the library.";
    return Promise.reject(new Error(`Saving back to Autodesk Docs is not offered; ${advice}`));
  }

  /** The newest version of an item, and where its file lies, if it has one. */
  async tip(itemId: string): Promise<{ readonly urn: string; readonly storage: string | null }> {
    const [, project, item] = partsOf(itemId);
    const answer = await this.#api.record(`/data/v1/projects/${pathSegment(project)}/items/${pathSegment(item)}/tip`);
    const data = recordIn(answer, "data");
    const path = ["relationships", "storage", "meta", "link"];
    // Walks down relationships, storage, meta and link to the href. An empty one becomes null,
    // which read reports as an item without a file.
    return { urn: memberText(data, "id"), storage: memberText(path.reduce(recordIn, data), "href") || null };
  }

  // ---- The sheets of building models

  /** What the service has made of a model; null before it was asked to. */
  async manifest(itemId: string): Promise<ServiceRecord | null> {
    return this.#manifestOf((await this.tip(itemId)).urn);
  }

  async #manifestOf(urn: string): Promise<ServiceRecord | null> {
    try {
      return await this.#api.record(`${MODELS}/${encodedUrn(urn)}/manifest`);
    } catch (error) {
      // Not found means that no manifest exists yet, which callers treat as a state and not as a
      // failure. Other errors go on to the caller.
      if (error instanceof HttpError && error.status === 404) return null;
      throw error;
    }
  }

  /**
   * Only starts the work; revitSheets asks for the manifest until it is done.
   */
  async translate(urn: string): Promise<void> {
    const json = { input: { urn: encodedUrn(urn) }, output: { formats: [{ type: "svf2", views: ["2d", "3d"] }] } };
    await this.#api.ask(`${MODELS}/job`, { headers: { "x-ads-force": "false" }, json });
  }

  /**
   * The first urn is that of the model's version, the second that of one PDF in its manifest, as
   * sheetsIn finds it.
   */
  async sheet(urn: string, derivativeUrn: string): Promise<Uint8Array> {
    const place = `${MODELS}/${encodedUrn(urn)}/manifest/${pathSegment(derivativeUrn)}`;
    const { url } = await this.#api.record(`${place}/signedcookies`);
    return (await this.#api.askOpen(url)).bytes();
  }

  /** The service may have to prepare them first, which takes minutes. */
  async revitSheets(
    itemId: string,
    progress: (step: string) => void,
    wait: (ms: number) => Promise<void>,
    pollMs = 5000,
    timeoutMs = 600_000,
  ): Promise<readonly ModelSheet[]> {
    // Set before the first request, so that the time for it counts too. With the defaults, ten
    // minutes at five seconds each leave room for about 120 rounds.
    const end = Date.now() + timeoutMs;
    const { urn } = await this.tip(itemId);
    let manifest = await this.#manifestOf(urn);
    if (!manifest || manifest.status === "failed") {
      progress("Preparing the model's sheets");
      await this.translate(urn);
      // Without this a manifest that failed earlier would skip the loop and be taken for the
      // result of the new request.
      manifest = null;
    }
    // No manifest counts as pending, since it may not be there right after the request.
    while (!manifest || manifest.status === "pending" || manifest.status === "inprogress") {
      // Nothing cancels the work at the service, so a later call can find its manifest and go on
      // from there.
      if (Date.now() > end) throw new Error("Autodesk is still preparing this model. Try again in a few minutes.");
      await wait(pollMs);
      manifest = await this.#manifestOf(urn);
      const done = manifest && memberText(manifest, "progress");
      if (done) progress(`Preparing the model's sheets (${done})`);
    }
    // The loop ends with any status but the two for waiting, so everything other than success is a
    // failure here.
    if (manifest.status !== "success") throw new Error("Autodesk could not prepare this model's sheets.");
    const found = sheetsIn(manifest.derivatives, null);
    if (found.length === 0) {
      const needed = "Revit 2022 or later models with sheets are needed.";
      throw new Error(`This model has no 2D sheets as PDF. ${needed}`);
    }
    const sheets: ModelSheet[] = [];
    // One after the other, in the order of the manifest. If one download fails, the whole call
    // fails and no partial list is returned.
    for (const { name, urn: derivative } of found) {
      progress(`Downloading sheet ${sheets.length + 1} of ${found.length}`);
      sheets.push({ name, bytes: await this.sheet(urn, derivative) });
    }
    return sheets;
  }
}

function partsOf(id: string): readonly [kind: string, first: string, rest: string] {
  // Only the first two colons separate: "folder:p1:urn:x:y" gives "folder", "p1" and "urn:x:y".
  // "hub:h1" leaves the rest empty, and an id without a colon gives three empty strings.
  const [, kind = "", first = "", rest = ""] = /^([^:]*):([^:]*)(?::(.*))?$/s.exec(id) ?? [];
  return [kind, first, rest];
}

/** The service wants them without padding. */
function encodedUrn(urn: string): string {
  return urlBase64(new TextEncoder().encode(urn));
}

function entryOf(item: ServiceRecord, kind: CloudEntry["kind"], prefix: string): CloudEntry {
  const attributes = recordIn(item, "attributes");
  const id = memberText(item, "id");
  // An item without an id keeps an empty one, not a bare prefix that would look like a real id.
  return {
    id: id && `${prefix}:${id}`,
    name: memberText(attributes, "displayName", "name") || id,
    kind,
    size: fileSizeIn({ size: attributes.storageSize }),
    modified: memberText(attributes, "lastModifiedTime") || undefined,
  };
}

/** Sheets have the name of the view that they show. */
function sheetsIn(nodes: unknown, view: string | null): { readonly name: string; readonly urn: string }[] {
  // Also ends the recursion, at nodes without children.
  if (!Array.isArray(nodes)) return [];
  return nodes.flatMap((node: ServiceRecord | null) => {
    if (!node) return [];
    // A 2D geometry node hands its name down to all below it, until another such node has a name
    // of its own. A PDF under the view "A1/2" becomes "A1-2.pdf", whatever the PDF's node is
    // called.
    const name = node.role === "2d" && node.type === "geometry" ? memberText(node, "name") || view : view;
    const urn = node.mime === "application/pdf" ? memberText(node, "urn") : "";
    const title = (name || memberText(node, "name") || "Sheet").replace(/[\\/:*?"<>|]/g, "-");
    return [...(urn ? [{ name: `${title}.pdf`, urn }] : []), ...sheetsIn(node.children, name)];
  });
}
