/** Options for the delivery of a message. */
export interface DeliveryOptions {
  /** When to request delivery status notifications. */
  notifications: 'default' | 'failure' | 'failure-delay' | 'all' | 'never'
  /** Whether the message must only be transferred with TLS (RFC 8689). */
  requireTls: boolean
  readReceipt: boolean
}

export const DEFAULT_DELIVERY: Readonly<DeliveryOptions> = {
  notifications: 'default',
  requireTls: false,
  readReceipt: false,
}
