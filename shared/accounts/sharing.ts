/** One principal of the mail server's directory. */
export interface SharePerson {
  id: string
  name: string
  email: string
  /** "individual", "group", another principal type, or "unknown" when the directory did not name it. */
  type: string
}

/** Right name to whether it is granted. */
export type ShareRights = Record<string, boolean>

export interface ShareEntry {
  /** The principal. */
  id: string
  rights: ShareRights
  person: SharePerson
}

/** Who else may use a folder, an address book or a file. */
export interface ShareDetail {
  id: string
  name: string
  /** Binds a later save to what was shown here. */
  revision: string
  /** The rights that can be granted on it, in the order to show them. */
  rights: string[]
  /** Why nobody can be looked up, or empty. */
  directoryNotice: string
  entries: ShareEntry[]
  /** Who may use the folder above, with the rights there, and not this one. */
  closedTo?: ShareEntry[]
  /** Whoever may add messages to a folder can take those of all others into it, and read them there. */
  addersReadAll?: true
}

export interface SharePeople {
  items: SharePerson[]
  /** The directory may know more people of that name. */
  more: boolean
}

/** A change of one person's rights. */
export interface ShareAction {
  id: string
  revision: string
  principalId: string
  /** A value for each right of the `ShareDetail`; null removes the person. */
  rights: ShareRights | null
}

export interface ShareResult {
  id: string
  unchanged?: true
}
