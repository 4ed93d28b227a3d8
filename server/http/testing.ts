/*
 * Replaces the internet transport in tests: lookups return fixed addresses, and requests go to the
 * local server whatever host the URL names.
 */
import { request, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { HostAddress } from './host-lookup.ts'
import type { InternetTransport } from './internet-transport.ts'

export const PUBLIC = { address: '93.184.216.34', family: 4 }

/**
 * Sends requests to a local server over plain HTTP. `connected` contains the addresses that they would have connected
 * to.
 */
export function localTransport(server: Server, addresses: HostAddress[] = [PUBLIC], signal?: AbortSignal) {
  const connected: unknown[] = []
  const transport: Partial<InternetTransport> = {
    lookup: async () => addresses,
    request: ((url: URL, { lookup, ...options }: Parameters<typeof request>[1], callback: never) => {
      // Calls the given lookup only to record its result. It is left out of the options below, so
      // it can't influence the real connection.
      lookup!(url.hostname, { all: true }, (_, addresses) => connected.push(...(addresses as unknown[])))
      // The server must be listening already, as `address()` returns null before that.
      const { port } = server.address() as AddressInfo
      return request(`http://127.0.0.1:${port}${url.pathname}`, options, callback)
    }) as unknown as InternetTransport['request'],
    signal,
  }
  return { transport, connected }
}
