/** The ways to unsubscribe from the mailing list of a message. */
export interface UnsubscribeOptions {
  oneClick: boolean
  host?: string
  web?: string
  mailto?: string
}
