/*
 * Answers the project requests of tests from memory, with no real server. `answer` is the way in:
 * it plays lost connections and turns a `ProjectError` into a refusal, while `#do` finds the
 * project and passes on to its items or blobs. All projects live in `spaces`, and the rules on
 * joining and inviting come from `projectModel`.
 */
import type { Project } from "@app/model/hub/project";
import type { LibraryItem } from "../library/store/libraryItems";
import { can, createProject, joinProject, memberOf, ProjectError } from "../projects/projectModel";

/** The part of the session server for tests that keeps shared projects and their files. */

interface Space {
  /**
   * Replaced as a whole when somebody joins or an update comes in, hence not readonly.
   */
  project: Project;
  readonly items: Map<string, LibraryItem>;
  readonly blobs: Map<string, Uint8Array<ArrayBuffer>>;
}

const json = (value: unknown, status = 200) => Response.json(value, { status });
const refused = (status: number, error: string) => json({ error }, status);

export class TestProjects {
  readonly spaces = new Map<string, Space>();
  /** Addresses that were sent an invitation. */
  readonly mailed: string[] = [];
  /** Requests ("PUT /…") that it breaks off, before they had an effect or after it. */
  cut: { readonly at: RegExp; readonly isDone: boolean } | null = null;

  /** `parts` are those of the path after "/api". */
  async answer(user: string, [, ...parts]: readonly string[], request: Request): Promise<Response> {
    // The first part is left out: a PUT with the rest "shared-1", "items", "a" reads "PUT
    // /shared-1/items/a", which is what `cut.at` is tested on.
    const name = `${request.method} /${parts.join("/")}`;
    const isCut = this.cut?.at.test(name);
    // Thrown before `#do`, so nothing has changed. `fetch` also rejects with a TypeError when the
    // network fails, so callers meet the same kind of error.
    if (isCut && !this.cut?.isDone) throw new TypeError("The connection was lost.");
    const answer = await this.#do(user, parts, request).catch((error) => {
      if (error instanceof ProjectError) return refused(403, error.message);
      throw error;
    });
    // Here the change has been made and only the answer is lost. To the caller it looks just like
    // the case above.
    if (isCut) throw new TypeError("The connection was lost.");
    return answer;
  }

  async #do(user: string, parts: readonly string[], request: Request): Promise<Response> {
    const [id = "", part, name = ""] = parts;
    if (!id) return request.method === "POST" ? this.#create(user, await request.json()) : json(this.#projectsOf(user));
    // "code" stands where an id would be, so it is handled before the lookup by id.
    if (id === "code") {
      const found = [...this.spaces.values()].find(({ project }) => project.code === part);
      return found ? json(found.project) : refused(404, "There is no project with that code.");
    }
    const space = this.spaces.get(id);
    if (!space) return refused(404, "There is no such project.");
    // Must come before the check of membership, as whoever joins is not a member yet.
    if (part === "join") {
      const { displayName } = await request.json();
      space.project = joinProject(space.project, user, displayName, new Date());
      return json(space.project);
    }
    // Joining alone is not enough from here on: a member with a status other than "owner" or
    // "allowed" is refused like a stranger.
    const status = memberOf(space.project, user)?.status;
    if (status !== "owner" && status !== "allowed") return refused(403, "You are not in this project.");
    if (part === "items") return this.#items(space, name, request);
    if (part === "blobs") return this.#blobs(space, name, request);
    if (part === "invitations" && can(space.project, user, "invite")) {
      const { emails } = await request.json();
      this.mailed.push(...emails);
      return json({ mail: true, sent: emails, failed: [] });
    }
    if (request.method === "DELETE") return json({ ok: this.spaces.delete(id) });
    space.project = (await request.json()).project;
    return json(space.project);
  }

  #projectsOf(user: string): Project[] {
    // Any membership counts here, whatever its status.
    return [...this.spaces.values()].map(({ project }) => project).filter((project) => memberOf(project, user));
  }

  #create(email: string, { name, displayName }: Readonly<Record<string, string>>): Response {
    const id = `shared-${this.spaces.size + 1}`;
    const owner = { email, name: displayName };
    const project = createProject({ id, name, owner, now: new Date(), existingNames: [], takenCodes: [] });
    this.spaces.set(id, { project, items: new Map(), blobs: new Map() });
    return json(project);
  }

  async #items({ items }: Space, id: string, request: Request): Promise<Response> {
    if (request.method === "GET") return json([...items.values()]);
    // PUT stores the body as the item's record; any other method than GET removes the listed
    // `ids`.
    const body = await request.json();
    if (request.method === "PUT") items.set(id, body);
    else for (const gone of body.ids) items.delete(gone);
    return json(body);
  }

  async #blobs({ items, blobs }: Space, key: string, request: Request): Promise<Response> {
    // A POST deletes: its body lists the keys to remove, and unknown keys are passed over.
    if (request.method === "POST") {
      for (const gone of (await request.json()).keys) blobs.delete(gone);
      return json({});
    }
    if (request.method === "GET") {
      const bytes = blobs.get(key);
      return bytes ? new Response(bytes) : refused(404, "There are no such bytes.");
    }
    // The key up to its first `#` or `@` is the id of the item that owns the bytes: "a1#x@2"
    // belongs to "a1". Without that record the bytes are refused, so the record has to be stored
    // first.
    if (!items.has(key.replace(/[#@].*$/, ""))) return refused(409, "Store the file's record first.");
    blobs.set(key, new Uint8Array(await request.arrayBuffer()));
    return json({});
  }
}
