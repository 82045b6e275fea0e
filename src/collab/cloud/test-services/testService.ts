import type { Http, HttpAnswer, HttpRequest } from "../connectors/http";

/** A service that answers inside the application, at the addresses of the real one. */

export interface TestRoute {
  /**
   * Method and address without the query, as "GET https://box.example/files/{id}". A name in braces stands for one segment,
   * with a star behind it for the rest of the path, as it was sent.
   */
  readonly route: string;
  answer(parts: Readonly<Record<string, string>>, request: HttpRequest): HttpAnswer | Promise<HttpAnswer>;
}

export function testHttp(service: string, routes: readonly TestRoute[]): Http {
  const compiled = routes.map(({ route, answer }) => ({ pattern: patternOf(route), answer }));
  return async (request) => {
    const { origin, pathname } = new URL(request.url);
    const asked = `${request.method} ${origin}${pathname}`;
    for (const { pattern, answer } of compiled) {
      const found = pattern.exec(asked);
      if (found) return answer(decoded(found.groups ?? {}), request);
    }
    const message = `Test service (${service}) has no answer for ${request.method} ${pathname}`;
    return json({ error: { message } }, 404);
  };
}

function patternOf(route: string): RegExp {
  const escaped = route.replace(/[.*+?^$()[\]\\|]/g, "\\$&");
  return new RegExp(
    `^${escaped.replace(/\{(\w+)(\\\*)?\}/g, (_, name, rest) => `(?<${name}>${rest ? ".*" : "[^/:]+"})`)}$`,
  );
}

function decoded(groups: Readonly<Record<string, string>>): Readonly<Record<string, string>> {
  const isSegment = (text: string) => !text.includes("/");
  return Object.fromEntries(
    Object.entries(groups).map(([name, text]) => [name, isSegment(text) ? decodeURIComponent(text) : text]),
  );
}

export function json(value: unknown, status = 200): HttpAnswer {
  return answerOf(new TextEncoder().encode(JSON.stringify(value)), "application/json", status);
}

export function binary(bytes: Uint8Array): HttpAnswer {
  return answerOf(bytes, "application/octet-stream", 200);
}

function answerOf(bytes: Uint8Array, type: string, status: number): HttpAnswer {
  const text = async () => new TextDecoder().decode(bytes);
  return {
    status,
    headers: { "content-type": type },
    text,
    json: async () => JSON.parse(await text()),
    bytes: async () => bytes.slice(),
  };
}

/** What was sent, as the real service would receive it. */
export async function sentBytes({ body = "" }: HttpRequest): Promise<Uint8Array> {
  return new Uint8Array(await new Response(body as BodyInit).arrayBuffer());
}

export async function sentJson(request: HttpRequest): Promise<Record<string, unknown>> {
  return JSON.parse(new TextDecoder().decode(await sentBytes(request)));
}

export function sentForm({ body }: HttpRequest): FormData {
  if (!(body instanceof FormData)) throw new Error("expected form data");
  return body;
}

export async function fileIn(form: FormData, field: string): Promise<Uint8Array> {
  const file = form.get(field);
  return file instanceof Blob ? new Uint8Array(await file.arrayBuffer()) : new Uint8Array();
}
