/**
 * An id or a name as one segment of a server's path. Servers and links give them: none may lead to another path of the
 * service, which would get the person's sign-in.
 */
export function pathSegment(text: string): string {
  if (text === "" || text === "." || text === "..") throw new Error(`"${text}" can't stand in an address.`);
  return encodeURIComponent(text);
}
