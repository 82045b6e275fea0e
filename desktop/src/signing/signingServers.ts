import { lookup } from "node:dns/promises";
import { request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { BlockList, isIP, type LookupFunction } from "node:net";
import type { ServerAccess } from "../../signer/signInMain";
import { checkWebUrl, ipv6Groups, normaliseHost, type ResolveHost } from "../web-page/webAddress";

const LIMITS = { timestampMs: 30_000, revocationMs: 20_000, answerBytes: 20_971_520 } as const;

/** What is reached from inside a network only, or by nobody. */
const NOT_PUBLIC = {
  ipv4: blockList("ipv4", [
    ...["0.0.0.0/8", "10.0.0.0/8", "100.64.0.0/10", "127.0.0.0/8", "169.254.0.0/16", "172.16.0.0/12", "192.0.0.0/24"],
    ...["192.0.2.0/24", "192.88.99.0/24", "192.168.0.0/16", "198.18.0.0/15", "198.51.100.0/24", "203.0.113.0/24"],
    "224.0.0.0/3",
  ]),
  // All but 2000::/3, and of that what wraps other addresses or stands in examples.
  ipv6: blockList("ipv6", ["::/3", "4000::/2", "8000::/1", "2001::/23", "2001:db8::/32", "2002::/16", "3fff::/20"]),
};

function blockList(family: "ipv4" | "ipv6", subnets: readonly string[]): BlockList {
  const list = new BlockList();
  for (const subnet of subnets) {
    const [start, bits] = subnet.split("/") as [string, string];
    list.addSubnet(start, Number(bits), family);
  }
  return list;
}

/** Ways in which an IPv6 address stands for an IPv4 one: as such, and in networks that have IPv6 alone. */
const IPV4_WRAPPERS = ["0,0,0,0,0,65535", "100,65435,0,0,0,0"];

/** Whether an address is one of the open internet. */
export function isPublicAddress(address: string): boolean {
  const groups = ipv6Groups(address);
  if (!groups) return isIP(address) === 4 && !NOT_PUBLIC.ipv4.check(address, "ipv4");
  if (!IPV4_WRAPPERS.includes(groups.slice(0, 6).join())) return !NOT_PUBLIC.ipv6.check(address, "ipv6");
  const [high, low] = groups.slice(6) as [number, number];
  return isPublicAddress([high >> 8, high & 255, low >> 8, low & 255].join("."));
}

const allAddresses: ResolveHost = async (host) => (await lookup(host, { all: true })).map(({ address }) => address);

export interface ServerRules {
  /** For trying a test authority on this computer. */
  readonly allowsLocal?: boolean;
  readonly resolve?: ResolveHost;
  readonly timeout?: number;
}

interface Question {
  readonly method: "GET" | "POST";
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: Uint8Array;
}

interface Answer {
  readonly status: number;
  readonly body: Uint8Array<ArrayBuffer>;
}

/**
 * The requests of a signing. Their addresses come out of certificates, which anybody can write, so they lead to the open
 * internet only, and no further than the server that was asked.
 */
export function signingServers(rules: ServerRules = {}): ServerAccess {
  return {
    async fetchTsa(url, request) {
      const { status, body } = await askServer(url, request, { timeout: LIMITS.timestampMs, ...rules });
      return { ok: isSuccess(status), status, arrayBuffer: async () => body.buffer };
    },
    async revocationFetch({ url, kind, body }) {
      const headers = { "Content-Type": "application/ocsp-request" };
      const question: Question = kind === "ocsp" && body ? { method: "POST", headers, body } : { method: "GET" };
      try {
        const answer = await askServer(url, question, { timeout: LIMITS.revocationMs, ...rules });
        return isSuccess(answer.status) && answer.body.length > 0 ? answer.body : null;
      } catch {
        return null;
      }
    },
  };
}

const isSuccess = (status: number) => status >= 200 && status < 300;

async function askServer(address: string, question: Question, rules: ServerRules): Promise<Answer> {
  const checked = checkWebUrl(address);
  if (!checked.ok) throw new Error(checked.error);
  const { url } = checked;
  const pinned = await publicAddressOf(url.hostname, rules);
  // The name is looked up once: it may give another address a moment later.
  const found = { address: pinned, family: isIP(pinned) };
  const lookUp: LookupFunction = (_, { all }, done) =>
    all ? done(null, [found]) : done(null, found.address, found.family);
  const { method, headers = {}, body } = question;
  const request = url.protocol === "https:" ? requestHttps : requestHttp;
  const signal = AbortSignal.timeout(rules.timeout ?? LIMITS.revocationMs);
  return new Promise((resolve, reject) => {
    const length = body && { "Content-Length": body.length };
    const options = { method, headers: { ...headers, ...length }, lookup: lookUp, agent: false, signal };
    const sent = request(url, options, (answer) => {
      const parts: Buffer[] = [];
      let size = 0;
      answer.on("data", (part: Buffer) => {
        parts.push(part);
        size += part.length;
        if (size > LIMITS.answerBytes) answer.destroy(new Error("The answer is too long"));
      });
      answer.on("error", reject);
      answer.on("end", () => resolve({ status: answer.statusCode ?? 0, body: new Uint8Array(Buffer.concat(parts)) }));
    });
    sent.on("error", reject);
    sent.end(body);
  });
}

async function publicAddressOf(
  hostname: string,
  { allowsLocal, resolve = allAddresses }: ServerRules,
): Promise<string> {
  const host = normaliseHost(hostname);
  const addresses = isIP(host) ? [host] : await resolve(host);
  const isAllowed = (address: string) => isPublicAddress(address) || (allowsLocal && isLoopback(address));
  if (addresses.length === 0 || !addresses.every(isAllowed)) throw new Error("That address cannot be asked");
  return addresses[0]!;
}

function isLoopback(address: string): boolean {
  return address === "::1" || /^127\.\d+\.\d+\.\d+$/.test(address);
}
