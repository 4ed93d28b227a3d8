import { request, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { HostAddress } from './name-lookup.ts'
import type { OutsideTransport } from './outside-transport.ts'

export const PUBLIC = { address: '93.184.216.34', family: 4 }

/** Plain http to a server on this machine, where the real road is TLS to the address that was looked up. */
export function outsideWays(server: Server, addresses: HostAddress[] = [PUBLIC], signal?: AbortSignal) {
  const connected: unknown[] = []
  const ways: Partial<OutsideTransport> = {
    lookup: async () => addresses,
    request: ((url: URL, { lookup, ...options }: Parameters<typeof request>[1], answer: never) => {
      lookup!(url.hostname, { all: true }, (_, found) => connected.push(...(found as unknown[])))
      const { port } = server.address() as AddressInfo
      return request(`http://127.0.0.1:${port}${url.pathname}`, options, answer)
    }) as unknown as OutsideTransport['request'],
    signal,
  }
  return { ways, connected }
}
