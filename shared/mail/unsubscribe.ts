/** The ways out of a mailing list that a message offers. */
export interface UnsubscribeOptions {
  oneClick: boolean
  host?: string
  web?: string
  mailto?: string
}
