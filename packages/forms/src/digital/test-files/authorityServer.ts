/*
 * Plays a certificate authority over HTTP by running OpenSSL in one folder. `start` has to listen
 * first, because the certificates carry the port in their addresses; then it makes the root and
 * the certificate of the clock that stamps times. `person` and `revoke` change the database
 * `issued`, from which the revocation lists and OCSP answers are made, so a revocation shows in
 * the next answer. The steps hand each other files with fixed names, which works because OpenSSL
 * runs synchronously and no two answers mix.
 */
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { CMS } from "../cms/identifiers";
import { parseSignedData } from "../cms/signedData";
import { Openssl } from "./openssl";

const DAY = 86_400_000;
export const PASSWORD = "secret";

/**
 * The file names in here are relative to the OpenSSL folder. `[name]` may stay empty because
 * `-subj` gives the subject, but `req` wants the section. `policy=names` demands a common name,
 * `unique_subject=no` lets one name be issued twice, and `rand_serial` spares a file of serial
 * numbers.
 */
const CONFIGURATION = `[req]
distinguished_name=name
[name]
[ca]
default_ca=authority
[authority]
database=issued
new_certs_dir=.
certificate=root.pem
private_key=root.key
default_md=sha256
rand_serial=yes
unique_subject=no
policy=names
[names]
commonName=supplied
[tsa]
default_tsa=clock
[clock]
serial=stamps
default_policy=1.2.3.4
digests=sha256
signer_digest=sha256
ess_cert_id_alg=sha256
`;

export interface PersonOptions {
  /**
   * The value of the certificate's extendedKeyUsage, with "critical," in front where that is
   * wanted.
   */
  readonly usage?: string;
  /** In days from now. */
  readonly from?: number;
  readonly until?: number;
}

/**
 * An authority of its own on this computer, whose certificates name its addresses. OpenSSL issues and revokes them, stamps
 * times and answers about revocation.
 */
export class AuthorityServer {
  readonly openssl = new Openssl();
  /** What was asked, such as "POST /ocsp". */
  readonly asked: string[] = [];
  #address = "";
  readonly #server: Server = createServer((request, response) => {
    // A page asks through the relay, which takes the address as a parameter.
    const open = { "Access-Control-Allow-Origin": "*", "Access-Control-Allow-Headers": "*" };
    const relayed = new URL(request.url ?? "/", this.#address).searchParams.get("url");
    const { pathname } = new URL(relayed ?? request.url ?? "/", this.#address);
    void bodyOf(request).then((body) => {
      // A browser's preflight gets an empty 200 and is not noted, so `asked` holds only real
      // questions.
      if (request.method !== "OPTIONS") this.asked.push(`${request.method} ${pathname}`);
      const answer = request.method === "OPTIONS" ? "" : this.#answer(pathname, body);
      response.writeHead(answer === null ? 404 : 200, open).end(answer ?? "");
    });
  });

  static async start(port = 0): Promise<AuthorityServer> {
    const authority = new AuthorityServer();
    await new Promise<void>((done) => authority.#server.listen(port, "127.0.0.1", done));
    authority.#address = `http://127.0.0.1:${(authority.#server.address() as AddressInfo).port}`;
    // Must come after the address is set, since the clock's certificate made here already names
    // it.
    authority.#found();
    return authority;
  }

  get timestampUrl(): string {
    return `${this.#address}/tsa`;
  }

  get relay(): string {
    return `${this.#address}/relay`;
  }

  /** The authority's own certificate. */
  get root(): Uint8Array {
    return this.openssl.run("x509", "-in", "root.pem", "-outform", "DER");
  }

  close(): void {
    this.#server.closeAllConnections();
    this.#server.close();
    this.openssl.close();
  }

  /** Issues a certificate and gives it with its key as an ID file. */
  person(name: string, { usage = "emailProtection", from = -1, until = 99 }: PersonOptions = {}): Uint8Array {
    const { openssl } = this;
    const signing = "keyUsage=critical,digitalSignature,nonRepudiation\nbasicConstraints=critical,CA:FALSE";
    const addresses = `crlDistributionPoints=URI:${this.#address}/crl
authorityInfoAccess=OCSP;URI:${this.#address}/ocsp,caIssuers;URI:${this.#address}/root.cer`;
    const ids = "subjectKeyIdentifier=hash\nauthorityKeyIdentifier=keyid";
    // Overwritten for each person; the `ca` run below reads it.
    openssl.write("extensions", `${signing}\n${ids}\nextendedKeyUsage=${usage}\n${addresses}\n`);
    this.#key(name, "-new", "-out", "request");
    // By default the certificate holds from yesterday until 99 days from now; an `until` below
    // zero gives one that has expired.
    const times = ["-startdate", dateText(from), "-enddate", dateText(until)];
    const issuing = ["-in", "request", "-out", `${name}.pem`, "-extfile", "extensions", "-notext", "-batch"];
    openssl.run("ca", "-config", "authority.cnf", ...times, ...issuing);
    const parts = ["-inkey", `${name}.key`, "-in", `${name}.pem`, "-certfile", "root.pem"];
    return openssl.run("pkcs12", "-export", ...parts, "-passout", `pass:${PASSWORD}`);
  }

  /**
   * Needs NAME.pem, so the person must have been issued before. If a name was issued twice, the
   * file holds the later certificate, and that one is revoked.
   */
  revoke(name: string): void {
    this.openssl.run("ca", "-config", "authority.cnf", "-revoke", `${name}.pem`);
  }

  #found(): void {
    const { openssl } = this;
    openssl.write("authority.cnf", CONFIGURATION);
    // The database of issued certificates; `ca` wants the file to exist even while nothing is in
    // it.
    openssl.write("issued", "");
    // OpenSSL keeps the serial number of the last stamp here and counts it up.
    openssl.write("stamps", "01\n");
    const rights = ["basicConstraints=critical,CA:TRUE", "keyUsage=critical,keyCertSign,cRLSign"];
    const extensions = rights.flatMap((right) => ["-addext", right]);
    this.#key("root", "-x509", "-days", "999", "-out", "root.pem", ...extensions);
    this.person("clock", { usage: "critical,timeStamping" });
  }

  /**
   * Makes a new P-256 key, unencrypted, in NAME.key. `more` decides what comes with it: a
   * self-signed certificate with `-x509`, a request with `-new`.
   */
  #key(name: string, ...more: readonly string[]): void {
    const key = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-keyout", `${name}.key`];
    this.openssl.run("req", "-config", "authority.cnf", ...key, "-subj", `/CN=${name}`, ...more);
  }

  #answer(path: string, body: Uint8Array): Uint8Array | null {
    const { openssl } = this;
    // Some programs put a question about revocation into the address.
    const [, , ...question] = path.split("/");
    // For /ocsp/AB/CD the parts after "ocsp" are joined to "AB/CD" again, because base64 may
    // itself contain a slash. Without such parts the body of the request is the question.
    openssl.write(
      "question",
      question.length > 0 ? Buffer.from(decodeURIComponent(question.join("/")), "base64") : body,
    );
    if (path === "/root.cer") return this.root;
    if (path === "/crl") {
      // Made anew for each request, so it holds all revocations so far. `verdict` reads the file
      // `list` too.
      openssl.run("ca", "-config", "authority.cnf", "-gencrl", "-crldays", "9", "-out", "list");
      return openssl.run("crl", "-in", "list", "-outform", "DER");
    }
    if (path.startsWith("/ocsp")) {
      const signing = ["-CA", "root.pem", "-rsigner", "root.pem", "-rkey", "root.key", "-ndays", "1"];
      openssl.run("ocsp", "-index", "issued", ...signing, "-reqin", "question", "-respout", "answer");
      return openssl.read("answer");
    }
    if (path !== "/tsa") return null;
    const signing = ["-signer", "clock.pem", "-inkey", "clock.key", "-chain", "root.pem"];
    openssl.run("ts", "-reply", "-config", "authority.cnf", "-queryfile", "question", ...signing, "-out", "answer");
    return openssl.read("answer");
  }

  /** What OpenSSL says against the first signature of a file and its time stamp: "" when all is well. */
  verdict(file: Uint8Array): string {
    // Latin-1 gives one character per byte, so places in the text are places in the file.
    const text = Buffer.from(file).toString("latin1");
    const range = /\/ByteRange \[ ?0 (\d+) +(\d+) +(\d+)/.exec(text)!.slice(1).map(Number);
    const [start, end, rest] = range as [number, number, number];
    const { openssl } = this;
    // With /ByteRange [0 100 300 50], bytes 0 to 99 and 300 to 349 are signed. The gap holds the
    // signature in angle brackets, so characters 101 to 298 are its hex digits.
    const cms = new Uint8Array(Buffer.from(text.slice(start + 1, end - 1), "hex"));
    openssl.write("signature", cms);
    openssl.write("signed", Buffer.concat([file.subarray(0, start), file.subarray(end, end + rest)]));
    // Called for the file `list` it leaves behind: `-crl_check` below needs a current list among
    // the trusted files.
    this.#answer("/crl", new Uint8Array());
    openssl.write("trusted", Buffer.concat([openssl.read("root.pem"), openssl.read("list")]));
    const [signer] = parseSignedData(cms).signers;
    const [token] = signer!.unsignedAttrs.get(CMS.timestampToken) ?? [];
    try {
      const content = ["-content", "signed", "-binary", "-out", "content"];
      const trusted = ["-CAfile", "trusted", "-crl_check", "-purpose", "smimesign"];
      openssl.run("cms", "-verify", "-inform", "DER", "-in", "signature", ...content, ...trusted);
      if (!token) return "";
      openssl.write("token", token.bytes);
      // A signature's time stamp covers the signature value, not the file, so that value is what
      // OpenSSL compares.
      openssl.write("stamped", signer!.signature);
      openssl.run("ts", "-verify", "-token_in", "-in", "token", "-data", "stamped", "-CAfile", "root.pem");
      return "";
    } catch (error) {
      // The error of a failed run carries what OpenSSL wrote to its error output.
      return String((error as { stderr?: unknown }).stderr);
    }
  }
}

async function bodyOf(request: IncomingMessage): Promise<Uint8Array> {
  const parts: Buffer[] = [];
  for await (const part of request) parts.push(part as Buffer);
  return Buffer.concat(parts);
}

/** "20270101120000Z". */
function dateText(days: number): string {
  return `${new Date(Date.now() + days * DAY).toISOString().slice(0, 19).replace(/\D/g, "")}Z`;
}
