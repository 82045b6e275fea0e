/*
 * Answers the HTTP requests and sockets of clients from maps and arrays in memory. `answer` routes
 * by path: sessions and projects get the request with its body unread, while the other routes get
 * it parsed as JSON. `#auth` fills `tokens`, and `#userOf` looks there for who is asking. A
 * signing request is stored by `#send` and then changed from two sides, by its sender through
 * `#sender` and by its signers through `#link`; both end such changes in `#changed`, which tells
 * the sender's sockets.
 */
import { base64ToBytes } from "@quorvel/core/bytes";
import { TestProjects } from "./TestProjects";
import { TestSessions } from "./TestSessions";

/** For tests: a session server in memory. `playInPage` and `serveOverHttp` beside it let clients reach it. */

interface Signer {
  readonly name: string;
  readonly email: string;
  readonly role?: string;
  readonly order?: number;
  readonly field: { readonly page: number; readonly rect: readonly number[] };
  /**
   * The key of the signer's link. `#link` finds both request and signer by it alone, so no two
   * signers may share one, not even across requests.
   */
  token: string;
  status: string;
  reminders: number;
  signedAt?: string;
  /** What they sent: their signature, or why they declined. */
  sent?: unknown;
}

interface StoredRequest {
  readonly id: string;
  readonly title: string;
  readonly from: string;
  readonly pdf: Uint8Array<ArrayBuffer>;
  readonly signers: readonly Signer[];
  /**
   * It is "out" while signers can answer. The last signature makes it "completed", a refusal
   * "declined", the sender "cancelled", and `#link` serves nothing but "out".
   */
  status: string;
}

interface Account {
  readonly email: string;
  readonly name: string;
  readonly password: string;
}

interface OpenSocket {
  /** Null until its sender has shown their key. */
  email: string | null;
  readonly user: string;
  readonly send: (text: string) => void;
}

/**
 * A parsed JSON object with nothing checked, so its values go through `String` or a cast where
 * they are read.
 */
type Body = Readonly<Record<string, unknown>>;

const json = (value: unknown, status = 200) => Response.json(value, { status });
const refused = (status: number, error: string) => json({ error }, status);

export class TestSessionServer {
  config: Body = { mode: "open", register: true, oidcMissing: [] };
  readonly accounts = new Map<string, Account>();
  readonly tokens = new Map<string, string>();
  /** What a provider has sent people back with: a code for each address. */
  readonly codes = new Map<string, string>();
  readonly senderKeys = new Map<string, string>();
  readonly requests: StoredRequest[] = [];
  /**
   * By name alone, so all users share them.
   */
  readonly settings = new Map<string, unknown>();
  /** Method and path of each request that came. */
  readonly log: string[] = [];
  readonly live = new TestSessions();
  readonly projects = new TestProjects();
  readonly #sockets = new Set<OpenSocket>();
  /**
   * Shared by tokens, sender keys and request ids. With one signer on a fresh server, `#send` uses
   * 1 for the token, 2 for the id "request 2" and 3 for the sender key.
   */
  #count = 0;

  async answer(request: Request): Promise<Response> {
    const { pathname } = new URL(request.url);
    this.log.push(`${request.method} ${pathname}`);
    // The first folder of the path is dropped: "/api/sign/k1/pdf" gives "sign", "k1" and "pdf".
    // Decoding after the split keeps an encoded slash inside its part.
    const parts = pathname.split("/").slice(2).map(decodeURIComponent);
    if (parts[0] === "sessions" && parts[2] !== "sender-key") {
      const email = this.#userOf(request.headers);
      return email ? this.live.answer(email, parts, request) : refused(401, "Sign in first.");
    }
    if (parts[0] === "projects") {
      const email = this.#userOf(request.headers);
      return email ? this.projects.answer(email, parts, request) : refused(401, "Sign in first.");
    }
    // A body can be read only once, and an uploaded drawing is no text, so this has to come after
    // the routes that read the request themselves.
    const text = await request.text();
    const body: Body = text ? JSON.parse(text) : {};
    // These two come before the check of the user, since somebody who signs in or follows a link
    // has no token yet.
    if (parts[0] === "auth") return this.#auth(parts.slice(1).join("/"), body, request);
    if (parts[0] === "sign") return this.#link(parts, request.method, body);
    const user = this.#userOf(request.headers);
    if (!user) return refused(401, "Sign in first.");
    if (parts[0] === "settings") {
      if (request.method === "PUT") this.settings.set(parts[1]!, body);
      return json({ value: this.settings.get(parts[1]!) ?? null });
    }
    if (parts[0] === "sessions" && parts[2] === "sender-key")
      return json({ senderKey: this.#keyOf(String(body.email)) });
    return parts[0] === "sign-requests" ? this.#sender(user, parts, body, request) : refused(404, "Not found.");
  }

  /**
   * A socket for `/ws`, the live sessions, or for `/ws/sign`. Gives what takes the client's messages, and what ends it;
   * `end` is for the server to cut the connection.
   */
  connect(
    address: string,
    send: (text: string) => void,
    end: () => void = () => {},
  ): { receive(text: string): void; close(): void } {
    const { searchParams: query, pathname } = new URL(address);
    if (pathname === "/ws") return this.live.connect(send, end);
    // An unknown token gives null, and the socket then hears nothing until the right key comes.
    const email = this.tokens.get(query.get("token") ?? "") ?? null;
    const socket: OpenSocket = { email, user: query.get("user") ?? "", send };
    this.#sockets.add(socket);
    // Runs at once for those with a token, and again when a key has been shown. The list is made
    // anew each time, so it holds what was sent in between.
    const greet = () => {
      const list = this.requests.filter(({ from }) => from === socket.email).map(shown);
      if (socket.email) send(JSON.stringify({ t: "sign-requests", list }));
    };
    greet();
    return {
      receive: (text) => {
        const { t, key } = JSON.parse(text) as Body;
        if (t !== "key" || key !== this.senderKeys.get(socket.user)) return;
        socket.email = socket.user;
        greet();
      },
      close: () => this.#sockets.delete(socket),
    };
  }

  /**
   * Gives the token, not a whole address, of the signer added last under this e-mail, so a newer
   * request hides an older one. Throws if nobody was asked under it.
   */
  linkOf(email: string): string {
    return this.requests.flatMap(({ signers }) => signers).findLast((signer) => signer.email === email)!.token;
  }

  /**
   * The number makes it unique and the padding makes it 43 characters long: the first is `k1` with
   * 41 underscores.
   */
  #newKey(): string {
    return `k${++this.#count}`.padEnd(43, "_");
  }

  #keyOf(email: string): string {
    const key = this.senderKeys.get(email) ?? this.#newKey();
    this.senderKeys.set(email, key);
    return key;
  }

  /**
   * A token decides alone: an unknown one gives null even when the user header is there too.
   * Without a token that header counts, except in the mode "accounts".
   */
  #userOf(headers: Headers): string | null {
    const token = headers.get("Authorization")?.replace("Bearer ", "");
    if (token) return this.tokens.get(token) ?? null;
    return this.config.mode === "accounts" ? null : headers.get("X-Quorvel-User");
  }

  #auth(path: string, body: Body, request: Request): Response {
    const email = String(body.email);
    if (path === "config") return json(this.config);
    if (path === "sign-out") {
      this.tokens.delete(request.headers.get("Authorization")?.replace("Bearer ", "") ?? "");
      return json({});
    }
    if (path === "oidc/redeem") {
      const known = this.codes.get(String(body.code));
      return known ? this.#signedIn({ email: known, name: "" }) : refused(400, "That sign-in has expired.");
    }
    // A new account gets no answer here. It goes on to the password check below, which signs it
    // in.
    if (path === "register") {
      if (this.accounts.has(email)) return refused(409, "There is an account with that e-mail.");
      this.accounts.set(email, { email, name: String(body.name), password: String(body.password) });
    }
    const account = this.accounts.get(email);
    // Without an account and without a password in the body, both sides are undefined and equal,
    // so `&& account` is needed to refuse that.
    return account?.password === body.password && account
      ? this.#signedIn(account)
      : refused(401, "Wrong e-mail or password.");
  }

  /**
   * The hour in `expires` is only told to the client; `#userOf` does not look at it.
   */
  #signedIn({ email, name }: Pick<Account, "email" | "name">): Response {
    const token = this.#newKey();
    this.tokens.set(token, email);
    return json({ token, account: { email, name }, expires: new Date(Date.now() + 3_600_000).toISOString() });
  }

  #sender(user: string, [, id, part, signer, how]: readonly string[], body: Body, request: Request): Response {
    const { headers, method } = request;
    const key = this.senderKeys.get(user);
    // A user who has no key yet passes, so that a first request can be sent. Its answer brings the
    // key, which later calls without a token must show.
    const isProven = headers.has("Authorization") || !key || headers.get("X-Quorvel-Sender-Key") === key;
    if (!isProven) return refused(403, "Enter your sender key first.");
    if (!id) return method === "POST" ? this.#send(user, body) : json(this.requests.filter(isFrom(user)).map(shown));
    // Another person's request is filtered out first, so it gets the same 404 as one that does not
    // exist.
    const found = this.requests.filter(isFrom(user)).find((one) => one.id === id);
    if (!found) return refused(404, "There is no such request.");
    if (part === "pdf") return new Response(found.pdf);
    if (part === "cancel") {
      found.status = "cancelled";
      for (const one of found.signers) one.status = "cancelled";
    }
    // `signer` is a position in the list, counted from 0. A missing or too high one gives
    // undefined, and no signer is changed.
    const asked = part === "signers" ? found.signers[Number(signer)] : undefined;
    if (asked && how === "remind") asked.reminders++;
    // The old link ends with this, as `#link` no longer finds its token.
    if (asked && how === "resend") asked.token = this.#newKey();
    return this.#changed(found);
  }

  #send(from: string, { title, pdf, signers }: Body): Response {
    // The second spread comes last, so it wins over a token, status or count of reminders in the
    // body.
    const asked = (signers as readonly Signer[]).map((signer) => ({
      ...signer,
      ...{ token: this.#newKey(), status: "sent", reminders: 0 },
    }));
    const id = `request ${++this.#count}`;
    const bytes = new Uint8Array(base64ToBytes(String(pdf)));
    const request = { id, title: String(title), from, pdf: bytes, signers: asked, status: "out" };
    this.requests.push(request);
    return json({ ...shown(request), senderKey: this.#keyOf(from) });
  }

  #link([, token, part]: readonly string[], method: string, body: Body): Response {
    const request = this.requests.find(({ signers }) => signers.some((signer) => signer.token === token));
    const signer = request?.signers.find((one) => one.token === token);
    if (!request || !signer || request.status !== "out") return refused(404, "This link no longer works.");
    // Stands before the test for GET, so that fetching the PDF does not count as viewing.
    if (part === "pdf") return new Response(request.pdf);
    if (method === "GET") {
      signer.status = "viewed";
      this.#changed(request);
      const { title, from, signers } = request;
      const position = signers.indexOf(signer) + 1;
      return json({ title, from, name: signer.name, position, of: signers.length, field: signer.field });
    }
    // Has to be set before `every` looks at the signers, or the last signature would not complete
    // the request. Of two signers, the first leaves it "out".
    signer.status = part === "decline" ? "declined" : "signed";
    signer.sent = body;
    signer.signedAt = new Date().toISOString();
    if (request.signers.every(({ status }) => status === "signed")) request.status = "completed";
    if (part === "decline") request.status = "declined";
    this.#changed(request);
    return json({ ok: true });
  }

  /**
   * Goes by e-mail, so a socket whose sender has not shown the key gets nothing.
   */
  #changed(request: StoredRequest): Response {
    const message = JSON.stringify({ t: "sign-request", request: shown(request) });
    for (const { email, send } of this.#sockets) if (email === request.from) send(message);
    return json(shown(request));
  }
}

const isFrom =
  (user: string) =>
  ({ from }: StoredRequest) =>
    from === user;

/**
 * Leaves out the PDF and each signer's token and answer. A test gets a token from `linkOf`
 * instead.
 */
function shown({ id, title, status, signers }: StoredRequest): object {
  return { id, title, status, seal: "test", signers: signers.map(({ token: _, sent: __, ...signer }) => signer) };
}
