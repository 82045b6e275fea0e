/*
 * Runs the `openssl` program in a temporary folder and lets it answer as the authority `office`
 * would, with revocation lists, OCSP answers and time stamps. Each of these methods first writes
 * the certificates, keys and settings it needs, then runs OpenSSL and returns the file that came
 * out. They overwrite each other's files but write their own input anew, so they can be called in
 * any order until `close` removes the folder.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type AuthorityFile, authorityFile, certificateOf } from "./authority";

/**
 * `spawnSync` does not throw when the program is missing; the status is then null and this is
 * false.
 */
export const hasOpenssl = spawnSync("openssl", ["version"]).status === 0;

type Person = Parameters<typeof certificateOf>[0];

export interface CrlOptions {
  /** When each certificate was revoked, in milliseconds. */
  readonly revoked?: Partial<Record<Person, number>>;
  /**
   * In milliseconds, like `revoked`: when the list was made, and by `until` when the next one is
   * due.
   */
  readonly from: number;
  readonly until: number;
}

/** OpenSSL in a folder of its own, where it plays the servers of the authority "office". */
export class Openssl {
  readonly folder = mkdtempSync(join(tmpdir(), "openssl-"));

  /**
   * Throws when OpenSSL ends with an error. The arguments reach it without a shell, so they need
   * no quoting.
   */
  run(...args: readonly string[]): Uint8Array {
    return new Uint8Array(execFileSync("openssl", args, { cwd: this.folder, stdio: "pipe" }));
  }

  write(name: string, content: string | Uint8Array): string {
    writeFileSync(join(this.folder, name), content);
    return name;
  }

  read(name: string): Uint8Array {
    return new Uint8Array(readFileSync(join(this.folder, name)));
  }

  close(): void {
    rmSync(this.folder, { recursive: true });
  }

  /** Writes NAME.pem and NAME.key. */
  person(name: Person): this {
    // Wraps DER bytes as PEM, with the base64 broken into lines of 64 characters.
    const pem = (label: string, der: Uint8Array) =>
      `-----BEGIN ${label}-----\n${Buffer.from(der).toString("base64").replace(/.{64}/g, "$&\n")}\n-----END ${label}-----\n`;
    this.write(`${name}.pem`, pem("CERTIFICATE", certificateOf(name).der));
    this.write(`${name}.key`, pem("PRIVATE KEY", authorityFile(`${name}.key` as AuthorityFile)));
    return this;
  }

  /** The authority's record of what it issued. */
  #index(revoked: CrlOptions["revoked"] = {}): void {
    // Tab-separated columns as `ca` and `ocsp` read them: V for valid or R for revoked, expiry,
    // time of revocation, serial number, file and subject. A certificate that is not among these
    // three is unknown to the OCSP answer.
    const rows = (["rsa", "p256", "stamp"] as const).map((name) => {
      const at = revoked[name];
      // OpenSSL wants whole bytes in capitals, so a serial number "abc" becomes "0ABC".
      const { serial } = certificateOf(name);
      const columns = [at === undefined ? "V" : "R", "991231235959Z", at === undefined ? "" : shortTime(at)];
      return [
        ...columns,
        serial.toUpperCase().padStart(serial.length + (serial.length % 2), "0"),
        "unknown",
        `/CN=${name}`,
      ];
    });
    this.write("index", rows.map((row) => `${row.join("\t")}\n`).join(""));
    this.write("index.attr", "unique_subject = no\n");
  }

  crl({ revoked, from, until }: CrlOptions): Uint8Array {
    this.person("office").#index(revoked);
    this.write("ca.cnf", "[ca]\ndefault_ca=a\n[a]\ndatabase=index\ndefault_md=sha256\n");
    const times = ["-crl_lastupdate", shortTime(from), "-crl_nextupdate", shortTime(until)];
    this.run(
      "ca",
      "-config",
      "ca.cnf",
      "-gencrl",
      "-cert",
      "office.pem",
      "-keyfile",
      "office.key",
      ...times,
      "-out",
      "crl",
    );
    return this.run("crl", "-in", "crl", "-outform", "DER");
  }

  /** Answers a request about revocation, signed by the office itself or by somebody else. */
  ocsp(request: Uint8Array, revoked: CrlOptions["revoked"] = {}, signer: Person = "office"): Uint8Array {
    this.person("office").person(signer).#index(revoked);
    this.write("request", request);
    const signing = ["-CA", "office.pem", "-rsigner", `${signer}.pem`, "-rkey", `${signer}.key`, "-ndays", "1"];
    this.run("ocsp", "-index", "index", ...signing, "-reqin", "request", "-respout", "response");
    return this.read("response");
  }

  /** Answers a request for a time stamp. */
  timestamp(request: Uint8Array): Uint8Array {
    this.person("stamp").person("office");
    this.write("query", request);
    // Written anew for each call, so the count starts over and all stamps bear the same number.
    this.write("serial", "01\n");
    const rules =
      "serial=serial\ndefault_policy=1.2.3.4\ndigests=sha256\nsigner_digest=sha256\ness_cert_id_alg=sha256\n";
    this.write("ts.cnf", `[tsa]\ndefault_tsa=t\n[t]\n${rules}`);
    const signing = ["-signer", "stamp.pem", "-inkey", "stamp.key", "-chain", "office.pem"];
    this.run("ts", "-reply", "-config", "ts.cnf", "-queryfile", "query", ...signing, "-out", "reply");
    return this.read("reply");
  }
}

/** "270101120000Z". */
function shortTime(milliseconds: number): string {
  // Starting at the third character drops the century, as the short ASN.1 time has two digits for
  // the year.
  return `${new Date(milliseconds).toISOString().slice(2, 19).replace(/\D/g, "")}Z`;
}
