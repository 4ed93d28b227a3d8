/** What a sender asks of the delivery of one message. */
export interface DeliveryOptions {
  /** Which delivery status notifications should come back. */
  notifications: 'default' | 'failure' | 'failure-delay' | 'all' | 'never'
  /** The message may travel over TLS only. */
  requireTls: boolean
  readReceipt: boolean
}

export const DEFAULT_DELIVERY: Readonly<DeliveryOptions> = {
  notifications: 'default',
  requireTls: false,
  readReceipt: false,
}
