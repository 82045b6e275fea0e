import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

/** What a session server tells in JSON: outside input, of which nothing is certain. */
export type ServerAnswer = Readonly<Record<string, unknown>>;

export interface ServerRequest {
  readonly headers?: Readonly<Record<string, string>>;
  /** Sent as JSON, or bytes as they are. */
  readonly body?: object;
  /** POST with a body and GET without one, unless it says otherwise. */
  readonly method?: "PUT" | "DELETE";
  readonly signal?: AbortSignal;
  /** What the person can do when the server doesn't answer. */
  readonly advice?: string;
}

/** The server can't be reached, or broke off. */
export class ServerUnreachableError extends Error {
  override readonly name = "ServerUnreachableError";
}

/** The server answered no; the message is its own, where it gave one. */
export class ServerRefusalError extends Error {
  override readonly name = "ServerRefusalError";

  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

/** The address of a session server as others are built on it. */
export function serverBase(server: string): string {
  return server.trim().replace(/\/+$/, "");
}

/** Sends a request to a session server. Fails with a sentence when it doesn't answer, and when it refuses. */
export async function askServer(
  server: string,
  path: string,
  { headers, body, method, signal, advice }: ServerRequest = {},
): Promise<Response> {
  const isBytes = body instanceof Uint8Array;
  const sent = body && {
    method: method ?? "POST",
    headers: isBytes ? headers : { ...headers, "Content-Type": "application/json" },
    body: isBytes ? (body as Uint8Array<ArrayBuffer>) : JSON.stringify(body),
  };
  let answer: Response;
  try {
    answer = await fetch(serverBase(server) + path, { headers, method, ...sent, signal });
  } catch {
    signal?.throwIfAborted();
    const problem = `The session server at ${server} is not answering.`;
    throw new ServerUnreachableError(advice ? `${problem} ${advice}` : problem);
  }
  if (answer.ok) return answer;
  const { error } = await readAnswer(answer);
  const message = typeof error === "string" && error ? error : `The session server answered ${answer.status}.`;
  throw new ServerRefusalError(message, answer.status);
}

/** The object that an answer holds; an empty one when it holds something else. */
export async function readAnswer(answer: Response): Promise<ServerAnswer> {
  const value = await readJsonAnswer(answer);
  return isPlainObject(value) ? value : {};
}

/** Null for what is no JSON. */
export async function readJsonAnswer(answer: Response): Promise<unknown> {
  return parseJson(await answer.text().catch(() => null));
}
