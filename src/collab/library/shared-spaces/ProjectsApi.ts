import type { Project } from "@app/model/hub/project";
import { isPlainObject } from "@quorvel/core/plainObject";
import { normaliseEmail } from "../../namesAndJoinCodes";
import { pathSegment } from "../../pathSegment";
import { isProject } from "../../projects/projectRecords";
import {
  askServer,
  readAnswer,
  readJsonAnswer,
  type ServerAnswer,
  ServerRefusalError,
  ServerUnreachableError,
  serverBase,
} from "../../server-sign-in/serverRequests";
import { authHeaders } from "../../server-sign-in/signIns";
import { isLibraryItem, type LibraryItem } from "../store/libraryItems";

/** What a project's code leads to. People who aren't in the project yet may be told little of it. */
export interface FoundProject {
  readonly id: string;
  /** How the person stands in it; null for a stranger. */
  readonly status: string | null;
}

interface Request {
  readonly method?: "PUT" | "DELETE";
  readonly body?: object;
}

/**
 * The projects on a session server, for one person. Fails with a `ServerUnreachableError` when the server doesn't answer to
 * the end, and with its own sentence when it refuses.
 */
export class ProjectsApi {
  readonly #server: string;

  constructor(
    server: string,
    private readonly email: string,
  ) {
    this.#server = serverBase(server);
  }

  async list(): Promise<readonly Project[]> {
    return (await this.#listAt("")).filter(isProject);
  }

  create(name: string, displayName: string): Promise<Project> {
    return this.#project("", { body: { name, displayName } });
  }

  async byCode(code: string): Promise<FoundProject> {
    const { id, status, members } = await this.#answer(`/code/${pathSegment(code)}`);
    if (typeof id !== "string") throw unreadable();
    if (typeof status === "string") return { id, status };
    const people = Array.isArray(members) ? members.filter(isPlainObject) : [];
    const me = people.find(({ email }) => typeof email === "string" && email === normaliseEmail(this.email));
    return { id, status: typeof me?.status === "string" ? me.status : null };
  }

  put(project: Project): Promise<Project> {
    return this.#project(`/${pathSegment(project.id)}`, { method: "PUT", body: { project } });
  }

  join(id: string, displayName: string): Promise<Project> {
    return this.#project(`/${pathSegment(id)}/join`, { body: { displayName } });
  }

  async remove(id: string): Promise<void> {
    await this.#ask(`/${pathSegment(id)}`, { method: "DELETE" });
  }

  /** Has the server e-mail the people a link to the project. It tells what came of it. */
  invitations(id: string, appUrl: string, emails: readonly string[]): Promise<ServerAnswer> {
    return this.#answer(`/${pathSegment(id)}/invitations`, { body: { appUrl, emails } });
  }

  // ---- Their files

  async items(id: string): Promise<readonly LibraryItem[]> {
    const items = await this.#listAt(`/${pathSegment(id)}/items`);
    return items.filter(isLibraryItem).map((item) => itemIn(id, item));
  }

  /** Gives the item as the server keeps it. */
  async putItem(id: string, item: LibraryItem): Promise<LibraryItem> {
    const path = `/${pathSegment(id)}/items/${pathSegment(item.id)}`;
    const stored = await this.#answer(path, { method: "PUT", body: item });
    return isLibraryItem(stored) && stored.id === item.id ? itemIn(id, stored) : item;
  }

  async deleteItems(id: string, ids: readonly string[]): Promise<void> {
    await this.#ask(`/${pathSegment(id)}/items/delete`, { body: { ids } });
  }

  async readBlob(id: string, key: string): Promise<Uint8Array | null> {
    let answer: Response;
    try {
      answer = await this.#ask(blobPath(id, key));
    } catch (error) {
      if (error instanceof ServerRefusalError && error.status === 404) return null;
      throw error;
    }
    const bytes = await answer.arrayBuffer().catch(() => null);
    if (!bytes) throw this.#unreachable(); // it broke off
    return new Uint8Array(bytes);
  }

  async writeBlob(id: string, key: string, bytes: Uint8Array): Promise<void> {
    await this.#ask(blobPath(id, key), { method: "PUT", body: bytes });
  }

  async deleteBlobs(id: string, keys: readonly string[]): Promise<void> {
    await this.#ask(`/${pathSegment(id)}/blobs/delete`, { body: { keys } });
  }

  // ---- Requests

  async #project(path: string, request: Request): Promise<Project> {
    const project = await this.#answer(path, request);
    if (!isProject(project)) throw unreadable();
    return project;
  }

  async #answer(path: string, request?: Request): Promise<ServerAnswer> {
    return readAnswer(await this.#ask(path, request));
  }

  /** An answer that broke off is no empty list. */
  async #listAt(path: string): Promise<readonly unknown[]> {
    const list = await readJsonAnswer(await this.#ask(path));
    if (!Array.isArray(list)) throw unreadable();
    return list;
  }

  async #ask(path: string, request: Request = {}): Promise<Response> {
    const headers = authHeaders(this.#server, this.email);
    try {
      return await askServer(this.#server, `/api/projects${path}`, { ...request, headers });
    } catch (error) {
      throw error instanceof ServerUnreachableError ? this.#unreachable() : error;
    }
  }

  #unreachable(): ServerUnreachableError {
    return new ServerUnreachableError(
      `The session server at ${this.#server} is not answering, so shared projects cannot be reached.`,
    );
  }
}

/**
 * A server may not keep when a file was saved. Then every change counts as one of its contents: others' work would be
 * replaced unseen.
 */
function itemIn(space: string, item: LibraryItem): LibraryItem {
  const { kind, modified } = item;
  return { ...(kind === "file" && { saved: modified, replaced: modified }), ...item, space };
}

const blobPath = (id: string, key: string) => `/${pathSegment(id)}/blobs/${pathSegment(key)}`;

function unreadable(): Error {
  return new Error("The session server's answer could not be read.");
}
