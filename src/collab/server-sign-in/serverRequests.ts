import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

/** What a session server tells in JSON: outside input, of which nothing is certain. */
export type ServerAnswer = Readonly<Record<string, unknown>>;

export interface ServerRequest {
  readonly headers?: Readonly<Record<string, string>>;
  /** Sent as JSON, with POST. */
  readonly body?: object;
  readonly signal?: AbortSignal;
}

/** The address of a session server as others are built on it. */
export function serverBase(server: string): string {
  return server.trim().replace(/\/+$/, "");
}

/** Sends a request to a session server. Fails with a sentence when it doesn't answer, and when it refuses. */
export async function askServer(
  server: string,
  path: string,
  { headers, body, signal }: ServerRequest = {},
): Promise<Response> {
  const sent = body && {
    method: "POST",
    headers: { ...headers, "Content-Type": "application/json" },
    body: JSON.stringify(body),
  };
  let answer: Response;
  try {
    answer = await fetch(serverBase(server) + path, { headers, ...sent, signal });
  } catch {
    signal?.throwIfAborted();
    throw new Error(`The session server at ${server} is not answering.`);
  }
  if (answer.ok) return answer;
  const { error } = await readAnswer(answer);
  throw new Error(typeof error === "string" && error ? error : `The session server answered ${answer.status}.`);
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
