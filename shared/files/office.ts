/** What the editor can do with a file. */
export interface OfficeOptions {
  view: boolean
  edit: boolean
  /** When changes that the mail server does not take yet come into the file, in milliseconds. */
  savedAt?: number
}

/** A document that waits to be opened: the page posts the token to the address, in a frame. */
export interface OfficeLaunch {
  name: string
  action: 'view' | 'edit'
  url: string
  accessToken: string
  /** In milliseconds. */
  accessTokenExpires: number
}

export interface OfficeResponses {
  'office-options': OfficeOptions
  'office-launch': OfficeLaunch
}

export interface OfficeRequests {
  'office-launch': {
    accountId: string
    id: string
    revision: string
    action: 'view' | 'edit'
    /** The user's, for the editor's own words. */
    language?: string
  }
}
