/**
 * Lets OpenSSL play a small certificate authority and writes its certificates, keys and some signatures to
 * authority.generated.json: node packages/forms/src/digital/test-files/makeAuthority.mjs
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/**
 * About a hundred years, so the stored certificates do not expire under the tests.
 */
const DAYS = "36500";
const CONTENT = "The contractor builds the bridge.";

/**
 * Options for `genpkey`, split at spaces below, so no value may contain one. Every certificate
 * needs a key of the same name here.
 */
const KEYS = {
  root: "-algorithm RSA -pkeyopt rsa_keygen_bits:2048",
  other: "-algorithm EC -pkeyopt ec_paramgen_curve:P-256",
  office: "-algorithm EC -pkeyopt ec_paramgen_curve:P-384",
  rsa: "-algorithm RSA -pkeyopt rsa_keygen_bits:2048",
  pss: "-algorithm RSA-PSS -pkeyopt rsa_keygen_bits:2048",
  p256: "-algorithm EC -pkeyopt ec_paramgen_curve:P-256",
  p384: "-algorithm EC -pkeyopt ec_paramgen_curve:P-384",
  p521: "-algorithm EC -pkeyopt ec_paramgen_curve:P-521",
  brainpool: "-algorithm EC -pkeyopt ec_paramgen_curve:brainpoolP256r1",
  stamp: "-algorithm RSA -pkeyopt rsa_keygen_bits:2048",
  server: "-algorithm EC -pkeyopt ec_paramgen_curve:P-256",
  constrained: "-algorithm EC -pkeyopt ec_paramgen_curve:P-256",
  nested: "-algorithm EC -pkeyopt ec_paramgen_curve:P-256",
  nestedLeaf: "-algorithm EC -pkeyopt ec_paramgen_curve:P-256",
  forged: "-algorithm EC -pkeyopt ec_paramgen_curve:P-256",
};

/**
 * Hashes of the certificate's own key and of its issuer's. `root` and `other` share one name but
 * not one key, so these hashes are what tells the two apart.
 */
const IDS = "subjectKeyIdentifier=hash\nauthorityKeyIdentifier=keyid";
const AUTHORITY = `${IDS}\nkeyUsage=critical,keyCertSign,cRLSign`;
const PERSON = `${IDS}\nbasicConstraints=critical,CA:FALSE\nkeyUsage=critical,digitalSignature,nonRepudiation`;
/**
 * Only `rsa` carries these. The LDAP address stands before the HTTP one, so a reader has to get
 * past it to reach the list over HTTP.
 */
const ADDRESSES = `crlDistributionPoints=URI:ldap://ca.test/crl,URI:http://ca.test/office.crl
authorityInfoAccess=OCSP;URI:http://ca.test/ocsp,caIssuers;URI:http://ca.test/office.cer`;

/** Each certificate: who issues it, its name, its extensions. */
const CERTIFICATES = {
  root: ["root", "/C=CH/O=Lane Authority/CN=Lane Root", `${AUTHORITY}\nbasicConstraints=critical,CA:TRUE`],
  other: ["other", "/C=CH/O=Lane Authority/CN=Lane Root", `${AUTHORITY}\nbasicConstraints=critical,CA:TRUE`],
  office: [
    "root",
    "/C=CH/O=Lane Authority/CN=Lane Office",
    `${AUTHORITY}\nbasicConstraints=critical,CA:TRUE,pathlen:0`,
  ],
  rsa: [
    "office",
    "/O=Bridges Ltd/CN=Ada Müller/emailAddress=ada@bridges.test",
    `${PERSON}\nextendedKeyUsage=emailProtection\n${ADDRESSES}`,
  ],
  pss: ["office", "/CN=Pia", PERSON],
  p256: ["office", "/CN=Ben", PERSON],
  p384: ["office", "/CN=Cleo", PERSON],
  p521: ["office", "/CN=Dan", PERSON],
  brainpool: ["office", "/CN=Bruno", PERSON],
  stamp: ["office", "/CN=Lane Clock", `${PERSON}\nextendedKeyUsage=critical,timeStamping`],
  server: ["office", "/CN=bridges.test", `${PERSON}\nextendedKeyUsage=serverAuth`],
  constrained: ["office", "/CN=Eve", `${PERSON}\nnameConstraints=critical,permitted;email:.test`],
  nested: ["office", "/CN=Nested Office", `${AUTHORITY}\nbasicConstraints=critical,CA:TRUE`],
  nestedLeaf: ["nested", "/CN=Finn", PERSON],
  forged: ["p256", "/CN=Ada Müller", PERSON],
};

const folder = mkdtempSync(join(tmpdir(), "authority-"));
const inFolder = (name) => join(folder, name);
/**
 * Flattening lets a call mix single words with lists of options. There is no input to read from,
 * so OpenSSL cannot stop to wait for an answer.
 */
const openssl = (...parts) =>
  execFileSync("openssl", parts.flat(2), { cwd: folder, stdio: ["ignore", "pipe", "pipe"] });

const entries = {};
/**
 * Stores a file as base64, since JSON holds only text. The entry's name may differ from the
 * file's: `rsa.key` holds rsa.p8.
 */
const keep = (name, file) => {
  entries[name] = readFileSync(inFolder(file)).toString("base64");
};

for (const [name, options] of Object.entries(KEYS)) {
  openssl("genpkey", options.split(" "), "-out", `${name}.key`);
  // The entry is the key as unencrypted PKCS#8 in DER; the PEM file stays in the folder for the
  // signing below.
  openssl("pkcs8", "-topk8", "-nocrypt", "-in", `${name}.key`, "-outform", "DER", "-out", `${name}.p8`);
  keep(`${name}.key`, `${name}.p8`);
}

// The order counts, because an issuer's PEM file must exist before it signs: `nested` comes before
// `nestedLeaf`, `p256` before `forged`. OpenSSL issues here without asking whether the issuer may.
// So `forged` comes from a person with CA:FALSE, and `nested` stands below `office`, whose
// pathlen:0 allows no further authority.
for (const [name, [issuer, subject, extensions]] of Object.entries(CERTIFICATES)) {
  writeFileSync(inFolder("extensions"), extensions);
  // Without `-utf8` the "ü" in "Ada Müller" would be read as two Latin-1 characters.
  openssl("req", "-new", "-utf8", "-key", `${name}.key`, "-subj", subject, "-out", `${name}.csr`);
  // `root` and `other` name themselves as issuer and are signed with their own keys.
  const signing = issuer === name ? ["-signkey", `${name}.key`] : ["-CA", `${issuer}.pem`, "-CAkey", `${issuer}.key`];
  openssl(
    "x509",
    "-req",
    "-in",
    `${name}.csr`,
    signing,
    "-days",
    DAYS,
    "-extfile",
    "extensions",
    "-out",
    `${name}.pem`,
  );
  openssl("x509", "-in", `${name}.pem`, "-outform", "DER", "-out", `${name}.cer`);
  keep(`${name}.cer`, `${name}.cer`);
}

writeFileSync(inFolder("content"), CONTENT);
// Detached signatures do not contain the text they cover, so it is kept beside them.
entries.content = Buffer.from(CONTENT).toString("base64");
/**
 * One signature for each form a reader may meet: `-keyid` names the signer by key identifier
 * instead of issuer and serial number, `-noattr` signs the content directly without signed
 * attributes, and `-stream` with `-nodetach` puts the content inside in pieces of open length.
 */
const SIGNATURES = {
  rsa: [],
  rsaSha1: ["-md", "sha1"],
  rsaKeyId: ["-keyid"],
  rsaNoAttributes: ["-noattr"],
  rsaPss: ["-keyopt", "rsa_padding_mode:pss", "-md", "sha384"],
  rsaStreamed: ["-stream", "-nodetach"],
  pss: ["-keyopt", "rsa_padding_mode:pss"],
  p256: ["-md", "sha256"],
  p384: ["-md", "sha384"],
  p521: ["-md", "sha512"],
  brainpool: [],
};
for (const [name, options] of Object.entries(SIGNATURES)) {
  // `rsaSha1` and the other names that begin with "rsa" share one signer; elsewhere the name is
  // the signer's.
  const signer = name.startsWith("rsa") ? "rsa" : name;
  openssl(
    ["cms", "-sign", "-binary", "-in", "content", "-signer", `${signer}.pem`, "-inkey", `${signer}.key`],
    ["-certfile", "office.pem", "-outform", "DER", "-out", "signature", options],
  );
  // The next round overwrites `signature`, so it is stored at once.
  keep(`${name}.p7s`, "signature");
}
// A bundle of certificates alone, with no signature in it.
openssl("crl2pkcs7", "-nocrl", "-certfile", "root.pem", "-certfile", "office.pem", "-out", "certificates.p7b");
keep("certificates.p7b", "certificates.p7b");
// OpenSSL's own form of a certificate, with trust settings behind it, which differs from plain
// PEM.
openssl("x509", "-in", "root.pem", "-trustout", "-addtrust", "emailProtection", "-out", "trusted.pem");
keep("trusted.pem", "trusted.pem");

// Resolved from the script's own place, so the working directory does not matter.
writeFileSync(new URL("authority.generated.json", import.meta.url), `${JSON.stringify(entries, null, 2)}\n`);
rmSync(folder, { recursive: true });
