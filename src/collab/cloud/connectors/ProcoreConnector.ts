/*
 * Browses, reads and writes files in Procore, where projects are the top level and hold folders
 * and files. Every id below the top carries its project, because requests for folders and files
 * must name it. Listing and writing take these ids apart, and the entries they give are put
 * together with the same project again. Reading takes two steps: the file's record first, then the
 * address of a version in it.
 */
import { pathSegment } from "../../pathSegment";
import { PROCORE_API } from "../serviceAddresses";
import type { CloudConnector, CloudEntry } from "./cloudConnector";
import { inOrder, pdfBlob } from "./cloudEntries";
import type { Http } from "./http";
import { fileSizeIn, memberText, ServiceApi, type ServiceRecord } from "./ServiceApi";

/** Ids are "project:<project>", "folder:<project>:<folder>" and "file:<project>:<file>". */
export class ProcoreConnector implements CloudConnector {
  readonly service = "procore";
  readonly #api: ServiceApi;

  /** Each request names the company, too. */
  constructor(
    http: Http,
    private readonly companyId: string,
  ) {
    this.#api = new ServiceApi("Procore", PROCORE_API, http);
  }

  canWriteAt(folderId: string | null): boolean {
    return folderId !== null;
  }

  async list(folderId: string | null): Promise<readonly CloudEntry[]> {
    if (folderId === null) return inOrder(await this.#projects());
    const [kind, project, folder] = partsOf(folderId);
    // "project:7" asks for "/folders?project_id=7", the project's own top, and "folder:7:42" for
    // "/folders/42?project_id=7".
    const place = kind === "project" ? "" : `/${pathSegment(folder)}`;
    const answer = await this.#api.record(`/folders${place}?project_id=${encodeURIComponent(project)}`);
    return inOrder([
      ...this.#api.listIn(answer, "folders").map((one) => entryOf(one, "folder", project)),
      ...this.#api.listIn(answer, "files").map((one) => entryOf(one, "file", project)),
    ]);
  }

  async #projects(): Promise<readonly CloudEntry[]> {
    const answer = await this.#api.ask(`/projects?company_id=${encodeURIComponent(this.companyId)}`);
    // The answer is a bare array, which record would refuse. Text that isn't JSON becomes null, so
    // that listOf throws its readable sentence instead of a parser's error.
    const projects = this.#api.listOf(await answer.json().catch(() => null));
    // Only an explicit false hides a project; one that doesn't tell whether it is active stays.
    return projects
      .filter(({ active }) => active !== false)
      .map((project) => ({
        id: `project:${memberText(project, "id")}`,
        name: memberText(project, "name"),
        kind: "folder",
      }));
  }

  async read(fileId: string): Promise<Uint8Array> {
    const [, project, file] = partsOf(fileId);
    const answer = await this.#api.record(`/files/${pathSegment(file)}?project_id=${encodeURIComponent(project)}`);
    const { file_versions: versions = [] } = answer;
    // The first version listed is the one read. An empty list gives an empty record, and so the
    // error below.
    const url = memberText(this.#api.listOf(versions)[0] ?? {}, "url");
    if (!url) throw new Error("Procore: that file has no downloadable version.");
    // This address comes from the answer and gets no sign-in.
    return (await this.#api.askOpen(url)).bytes();
  }

  async write(folderId: string | null, name: string, bytes: Uint8Array): Promise<CloudEntry> {
    if (folderId === null) throw new Error("Choose a project first.");
    const [kind, project, folder] = partsOf(folderId);
    const form = new FormData();
    // Directly in a project there is no folder to name, so the parent is left out.
    if (kind === "folder") form.append("file[parent_id]", folder);
    form.append("file[name]", name);
    form.append("file[data]", pdfBlob(bytes), name);
    const written = await this.#api.record(`/files?project_id=${encodeURIComponent(project)}`, { body: form });
    // The name and size sent here only fill in what the answer leaves out.
    return entryOf({ name, size: bytes.length, ...written }, "file", project);
  }
}

function partsOf(id: string): readonly [kind: string, project: string, item: string] {
  const [, kind = "", project = "", item = ""] = /^(project|folder|file):([^:]+)(?::([^:]+))?$/.exec(id) ?? [];
  // A project id has no third part, and the other kinds need one: "project:7" passes, while
  // "project:7:8" and "folder:7" fail. Text that doesn't match at all has an empty project and
  // fails too.
  if (!project || (kind === "project") !== (item === "")) throw new Error("Not a file or folder id.");
  return [kind, project, item];
}

function entryOf(item: ServiceRecord, kind: CloudEntry["kind"], project: string): CloudEntry {
  return {
    id: `${kind}:${project}:${memberText(item, "id")}`,
    name: memberText(item, "name"),
    kind,
    size: fileSizeIn(item),
    modified: memberText(item, "updated_at") || undefined,
  };
}
