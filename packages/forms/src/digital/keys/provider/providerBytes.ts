/** A copy in a buffer of its own, the form in which the cryptographic provider takes its inputs. */
export function own(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  return new Uint8Array(bytes);
}
