export interface NewMailItem {
  id: string
  sender: string
  subject: string
  receivedAt: string | null
}

export interface MailNotificationBatch {
  /** The position to quote next time. */
  state: string
  reset: boolean
  /** More changes wait: ask again at once. */
  hasMore: boolean
  items: NewMailItem[]
}

export interface LatestMailSummary {
  item: NewMailItem | null
  count?: number
}
