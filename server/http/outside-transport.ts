import type { request } from 'node:https'

export interface HostAddress {
  address: string
  family: number
}

/** The ways to the public internet; tests put their own in place. */
export interface OutsideTransport {
  /** Every address of a name. */
  lookup: (name: string) => Promise<HostAddress[]>
  request: typeof request
  signal?: AbortSignal
}
