import { hexText } from "@quorvel/core/hexText";

let profile: Uint8Array | null = null;

/** The inks of the press that drawings are made for. A failure isn't kept: the next call tries again. */
export async function pressProfile(): Promise<Uint8Array> {
  if (profile) return profile;
  const reply = await fetch(new URL("icc/coated-press.icc", document.baseURI)).catch(() => null);
  const bytes = reply?.ok ? await reply.arrayBuffer().catch(() => null) : null;
  if (!bytes) throw new Error("The press profile could not be read.");
  const [{ sha256 }, { PDFX_PROFILE_SHA256 }] = await Promise.all([
    import("@quorvel/pdf/security/ciphers/hashes"),
    import("@quorvel/editing/pages/standards/colour-profiles/outputIntents"),
  ]);
  const file = new Uint8Array(bytes);
  const digest = hexText(sha256(file));
  if (digest !== PDFX_PROFILE_SHA256) throw new Error("The press profile does not match its checksum.");
  profile = file;
  return file;
}
