import { base64ToBytes } from "@quorvel/core/bytes";
import type { ParsedCertificate } from "../certificates/certificate";
import { parseCertificate } from "../certificates/parseCertificate";
import files from "./authority.generated.json";

export type AuthorityFile = keyof typeof files;

/** A file that OpenSSL made: see makeAuthority.mjs for what each one is. */
export function authorityFile(name: AuthorityFile): Uint8Array {
  return base64ToBytes(files[name]);
}

type CertificateFile = Extract<AuthorityFile, `${string}.cer`>;

/** The certificate "root", "office", "rsa" and so on. */
export function certificateOf(name: CertificateFile extends `${infer Name}.cer` ? Name : never): ParsedCertificate {
  return parseCertificate(authorityFile(`${name}.cer` as AuthorityFile));
}
