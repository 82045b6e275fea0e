/** A project keeps a job's drawings and the people working on them together. Times are ISO 8601 texts. */
export interface Project {
  readonly id: string;
  /** Nine digits, by which others join. */
  readonly code: string;
  readonly name: string;
  readonly created: string;
  /** The owner's e-mail address. All addresses in here are trimmed and in lower case. */
  readonly owner: string;
  readonly access: ProjectAccess;
  /** What members may do in folders that have no entry of their own for them. */
  readonly defaultAccess: FolderAccess;
  /** The owner first. */
  readonly members: readonly ProjectMember[];
  /** By the file's id. */
  readonly checkouts: Readonly<Record<string, Checkout>>;
  /** By the file's id, the oldest first. */
  readonly revisions: Readonly<Record<string, readonly Revision[]>>;
}

/** Anyone with the code joins an open one. */
export type ProjectAccess = "private" | "open";

/** From the least to the most. */
export const FOLDER_ACCESS = ["hidden", "read", "write", "full"] as const;
export type FolderAccess = (typeof FOLDER_ACCESS)[number];

export interface ProjectMember {
  readonly email: string;
  readonly name: string;
  readonly status: "owner" | "invited" | "allowed" | "blocked";
  readonly role: ProjectRole;
  /** In the order of `PERMISSIONS`. They can differ from those that the role brings. */
  readonly permissions: readonly ProjectPermission[];
  readonly invited: string;
  /** By the folder's id. */
  readonly folders?: Readonly<Record<string, FolderAccess>>;
}

export interface Checkout {
  readonly by: string;
  readonly since: string;
}

export interface Revision {
  /** From 1 on. */
  readonly number: number;
  readonly author: string;
  readonly date: string;
  readonly comment: string;
  /** Where the library keeps its file. */
  readonly blobKey: string;
  readonly size: number;
}

export type ProjectRole = "admin" | "editor" | "reviewer" | "viewer";

/** Lists of permissions always have this order. */
export const PROJECT_PERMISSIONS = [
  "addItems",
  "deleteItems",
  "renameItems",
  "reviseFiles",
  "createSessions",
  "undoCheckouts",
  "invite",
  "manageMembers",
  "managePermissions",
  "saveCopy",
  "shareItems",
  "fullControl",
] as const;
export type ProjectPermission = (typeof PROJECT_PERMISSIONS)[number];
