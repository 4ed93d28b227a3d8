/** What the editor can do with a file. */
export interface OfficeOptions {
  view: boolean
  edit: boolean
  /** When pending changes will be saved, if the mail server has rejected them temporarily. In milliseconds. */
  savedAt?: number
}

/** What the page needs to open a document. It posts the access token to the URL in an iframe. */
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
    /** The user's language, for the interface of the editor. */
    language?: string
  }
}
