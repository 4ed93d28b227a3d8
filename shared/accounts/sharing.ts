/** A person, group or other principal in the mail server's directory. */
export interface SharePerson {
  id: string
  name: string
  email: string
  /** "individual", "group", another principal type, or "unknown" if the directory doesn't contain it. */
  type: string
}

/** Whether each right is granted, by its name. */
export type ShareRights = Record<string, boolean>

export interface ShareEntry {
  /** The id of the principal. */
  id: string
  rights: ShareRights
  person: SharePerson
}

/** The people who may use a shared folder, address book or file. */
export interface ShareDetail {
  id: string
  name: string
  /** A change contains it, and is rejected if the access has changed in the meantime. */
  revision: string
  /** The rights that can be granted, in the order in which they are shown. */
  rights: string[]
  /** Why people can't be looked up. Empty if they can. */
  directoryNotice: string
  entries: ShareEntry[]
  /** People with access to the parent folder, but not to this one, with their rights there. */
  closedTo?: ShareEntry[]
  /**
   * People who may add messages to the folder can copy all other messages of the account into it, and read them there.
   */
  addersReadAll?: true
}

export interface SharePeople {
  items: SharePerson[]
  /** There may be more results. */
  more: boolean
}

/** Changes the rights of one person. */
export interface ShareAction {
  id: string
  revision: string
  principalId: string
  /** Needs a value for each right of the `ShareDetail`. Null removes the person's access. */
  rights: ShareRights | null
}

export interface ShareResult {
  id: string
  unchanged?: true
}
