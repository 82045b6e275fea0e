/** The hashes that protected PDF files are built on, from an audited library. */
export { md5 } from "@noble/hashes/legacy.js";
export { sha256, sha384, sha512 } from "@noble/hashes/sha2.js";
