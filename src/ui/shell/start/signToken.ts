/** 32 bytes in letters that need no escape in an address. */
const SIGN_TOKEN = /^[A-Za-z0-9_-]{43}$/;

/** What a signing link carries; null for every other address. */
export function signTokenFromUrl(query = location.search): string | null {
  const token = new URLSearchParams(query).get("sign");
  return token !== null && SIGN_TOKEN.test(token) ? token : null;
}
