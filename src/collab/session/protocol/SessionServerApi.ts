import { normaliseEmail } from "../../namesAndJoinCodes";
import { pathSegment } from "../../pathSegment";
import { askServer, readAnswer, readJsonAnswer, serverBase } from "../../server-sign-in/serverRequests";
import { authHeaders, currentSignIn } from "../../server-sign-in/signIns";
import { readContents, readDocument, readList, readSessionRow } from "./readRecords";
import type { SessionContents, SessionDocument, SessionRow } from "./sessionRecords";

/** Who somebody is in a session. */
export interface SessionPerson {
  readonly email: string;
  readonly name: string;
}

export interface NewSession {
  readonly name: string;
  /** E-mail addresses. */
  readonly invite: readonly string[];
  /** People who were not invited wait for the owner. */
  readonly restricted: boolean;
}

export type ReportFormat = "html" | "csv" | "attendees";

const ADVICE = "Start the session server, and check its address in Settings.";
const UNREADABLE = "The session server's answer could not be read.";
const PDF_TYPE = "application/pdf";

interface Request {
  readonly body?: object;
  readonly method?: "PUT" | "DELETE";
  readonly headers?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal;
}

/** What one person asks of a session server beside a live connection. Everything here fails with a sentence. */
export class SessionServerApi {
  readonly server: string;

  constructor(
    server: string,
    readonly person: SessionPerson,
  ) {
    this.server = serverBase(server);
  }

  /** Who the server takes this person for: a sign-in counts more than what they say. */
  get personId(): string {
    return normaliseEmail(currentSignIn(this.server)?.email ?? this.person.email);
  }

  async list(): Promise<readonly SessionRow[]> {
    const list = await readJsonAnswer(await this.#ask(""));
    if (!Array.isArray(list)) throw new Error(UNREADABLE);
    return readList(list, readSessionRow);
  }

  async byCode(code: string): Promise<SessionRow> {
    return sessionIn(await this.#ask(`/code/${pathSegment(code)}`));
  }

  async create(session: NewSession): Promise<SessionRow> {
    const { name, invite, restricted } = session;
    return sessionIn(await this.#ask("", { body: { name, invite, restricted, displayName: this.person.name } }));
  }

  /** Null when the server took the drawing but says nothing of it that can be read. */
  async addDocument(session: string, name: string, bytes: Uint8Array): Promise<SessionDocument | null> {
    const path = `/${pathSegment(session)}/documents?name=${encodeURIComponent(name)}`;
    const headers = { "Content-Type": PDF_TYPE };
    return readDocument(await readAnswer(await this.#ask(path, { method: "PUT", body: bytes, headers })));
  }

  /** The drawing as it was added. */
  async document(session: string, document: string, signal?: AbortSignal): Promise<Uint8Array> {
    return new Uint8Array(await (await this.#ask(documentPath(session, document), { signal })).arrayBuffer());
  }

  /** Where the sheets show views of a Revit model; null when that isn't known, or can't be had. */
  async revitMap(session: string, document: string): Promise<unknown> {
    try {
      return await readJsonAnswer(await this.#ask(`${documentPath(session, document)}/revit`));
    } catch {
      return null;
    }
  }

  async report(session: string, format: ReportFormat): Promise<string> {
    return (await this.#ask(`/${pathSegment(session)}/report?format=${format}`)).text();
  }

  async remove(session: string): Promise<void> {
    await this.#ask(`/${pathSegment(session)}`, { method: "DELETE" });
  }

  async markups(session: string): Promise<SessionContents> {
    const contents = readContents(await readAnswer(await this.#ask(`/${pathSegment(session)}/markups`)));
    if (!contents) throw new Error(UNREADABLE);
    return contents;
  }

  #ask(path: string, { headers, ...request }: Request = {}): Promise<Response> {
    const sent = { ...authHeaders(this.server, this.person.email), ...headers };
    return askServer(this.server, `/api/sessions${path}`, { ...request, headers: sent, advice: ADVICE });
  }
}

const documentPath = (session: string, document: string) =>
  `/${pathSegment(session)}/documents/${pathSegment(document)}`;

async function sessionIn(answer: Response): Promise<SessionRow> {
  const session = readSessionRow(await readAnswer(answer));
  if (!session) throw new Error(UNREADABLE);
  return session;
}
