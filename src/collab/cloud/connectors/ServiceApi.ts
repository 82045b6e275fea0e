import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { HttpError } from "./cloudConnector";
import { type Http, type HttpAnswer, type HttpRequest, NO_AUTH } from "./http";

/** What a service tells in JSON: outside input, of which nothing is certain. */
export type ServiceRecord = Readonly<Record<string, unknown>>;

export interface ServiceRequest {
  /** GET, unless there is something to send. */
  readonly method?: HttpRequest["method"];
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: HttpRequest["body"];
  /** Sent as JSON. */
  readonly json?: object;
}

/** One service's requests, each of which fails with a sentence when the service refuses or answers nonsense. */
export class ServiceApi {
  constructor(
    /** As people know it. */
    readonly service: string,
    private readonly address: string,
    private readonly http: Http,
  ) {}

  /** `where` is a path of the service, or a whole address that it has told, as for the next page of a list. */
  async ask(where: string, request: ServiceRequest = {}): Promise<HttpAnswer> {
    if (where.startsWith("/")) return this.#send(this.address + where, request);
    // Another address would get the person's sign-in.
    if (urlOf(where)?.origin !== new URL(this.address).origin) throw this.#nonsense();
    return this.#send(where, request);
  }

  /** For an address that holds a permission of its own: it gets no sign-in. */
  async askOpen(address: unknown, request: ServiceRequest = {}): Promise<HttpAnswer> {
    if (typeof address !== "string" || urlOf(address)?.protocol !== "https:") throw this.#nonsense();
    return this.#send(address, { ...request, headers: { ...request.headers, [NO_AUTH]: "1" } });
  }

  async record(where: string, request?: ServiceRequest): Promise<ServiceRecord> {
    return this.recordOf(await this.ask(where, request));
  }

  async recordOf(answer: HttpAnswer): Promise<ServiceRecord> {
    const value = parseJson(await answer.text());
    if (!isPlainObject(value)) throw this.#nonsense();
    return value;
  }

  /** Fails for half an answer: a folder that is empty says so. */
  listIn(record: ServiceRecord, key: string): readonly ServiceRecord[] {
    return this.listOf(record[key]);
  }

  listOf(value: unknown): readonly ServiceRecord[] {
    if (!Array.isArray(value)) throw this.#nonsense();
    return value.filter(isPlainObject);
  }

  async #send(url: string, { method, headers, body, json }: ServiceRequest): Promise<HttpAnswer> {
    const sent = json ? JSON.stringify(json) : body;
    const answer = await this.http({
      method: method ?? (sent === undefined ? "GET" : "POST"),
      url,
      headers: { ...(json && { "Content-Type": "application/json" }), ...headers },
      body: sent,
    });
    if (answer.status >= 200 && answer.status <= 299) return answer;
    throw new HttpError(this.service, answer.status, detailIn(parseJson(await answer.text().catch(() => ""))));
  }

  #nonsense(): Error {
    return new Error(`${this.service} gave an answer that can't be read. Try again.`);
  }
}

function urlOf(address: string): URL | null {
  return URL.canParse(address) ? new URL(address) : null;
}

function detailIn(answer: unknown): string {
  if (!isPlainObject(answer)) return "";
  return (
    memberText(recordIn(answer, "error"), "message") || memberText(answer, "message", "error_description", "error")
  );
}

/** The first of these members that has a text or a number; "" when none has. */
export function memberText(record: ServiceRecord, ...keys: readonly string[]): string {
  const isText = (value: unknown) => typeof value === "number" || (typeof value === "string" && value !== "");
  return String(keys.map((key) => record[key]).find(isText) ?? "");
}

/** A record within another one, or an empty one. */
export function recordIn(record: ServiceRecord, key: string): ServiceRecord {
  const value = record[key];
  return isPlainObject(value) ? value : {};
}

export function fileSizeIn(record: ServiceRecord): number | undefined {
  return typeof record.size === "number" ? record.size : undefined;
}
