/** A request to an outside service, as connectors make it. The test services answer the same ones. */
export interface HttpRequest {
  readonly method: "GET" | "POST" | "PUT";
  readonly url: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: Uint8Array | string | FormData;
}

export interface HttpAnswer {
  readonly status: number;
  /** By their names in lower case. */
  readonly headers: Readonly<Record<string, string>>;
  text(): Promise<string>;
  json(): Promise<unknown>;
  bytes(): Promise<Uint8Array>;
}

export type Http = (request: HttpRequest) => Promise<HttpAnswer>;

/** Requests with this header go out without the person's sign-in: to addresses that hold a permission of their own. */
export const NO_AUTH = "X-No-Auth";

/** Sends requests with a person's sign-in. The token is asked for each time, since it may have been renewed. */
export function bearerHttp(token: () => Promise<string>, extra: Readonly<Record<string, string>> = {}): Http {
  return async ({ method, url, headers = {}, body }) => {
    const { [NO_AUTH]: noAuth, ...own } = headers;
    const sent = new Headers(own);
    if (noAuth === undefined) {
      for (const [name, value] of Object.entries(extra)) sent.set(name, value);
      sent.set("Authorization", `Bearer ${await token()}`);
    }
    const { host } = new URL(url);
    const broken = (): never => {
      throw new Error(`The connection to ${host} broke off. Try again.`);
    };
    let answer: Response;
    try {
      answer = await fetch(url, {
        method,
        headers: sent,
        body: body as BodyInit | undefined,
        credentials: "omit",
        cache: "no-store",
        referrerPolicy: "no-referrer",
      });
    } catch {
      throw new Error(`${host} is not answering. Check the connection and try again.`);
    }
    const text = () => answer.text().catch(broken);
    return {
      status: answer.status,
      headers: Object.fromEntries(answer.headers),
      text,
      json: async () => JSON.parse(await text()),
      bytes: async () => new Uint8Array(await answer.arrayBuffer().catch(broken)),
    };
  };
}
