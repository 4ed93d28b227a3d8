export interface NewMailItem {
  id: string
  sender: string
  subject: string
  receivedAt: string | null
}

export interface MailNotificationBatch {
  /** The next request needs it to continue from here. */
  state: string
  reset: boolean
  /** There are more changes, so the next request should follow immediately. */
  hasMore: boolean
  items: NewMailItem[]
}

export interface LatestMailSummary {
  item: NewMailItem | null
  count?: number
}
