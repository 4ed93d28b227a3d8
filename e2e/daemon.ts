import { spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { openSync, readFileSync, rmSync } from 'node:fs'
import { type AddressInfo, connect, createServer, type Server } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'

/** Milliseconds that a mail server gets to end. */
const PATIENCE = 10_000

interface Daemon {
  name: string
  command: [program: string, ...arguments_: string[]]
  /** Its own, which goes with it. */
  folder: string
  /** Where it listens once it has started. */
  ports: number[]
}

/** Starts a mail server of the machine; gives what ends it. */
export async function startDaemon({ name, command, folder, ports }: Daemon): Promise<() => Promise<void>> {
  const [program, ...arguments_] = command
  // On its way out a mail server may end its whole process group, so it needs one of its own.
  const errors = `${folder}/errors`
  const daemon = spawn(program, arguments_, { detached: true, stdio: ['ignore', 'ignore', openSync(errors, 'w')] })
  const end = () => daemon.kill()
  process.once('exit', end)

  async function close(): Promise<void> {
    process.off('exit', end)
    if (daemon.exitCode === null && daemon.signalCode === null) {
      daemon.kill()
      // Cyrus now and then never ends when somebody comes in at that moment.
      const force = setTimeout(() => process.kill(-daemon.pid!, 'SIGKILL'), PATIENCE)
      await once(daemon, 'exit')
      clearTimeout(force)
    }
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }

  const answers = await Promise.all(ports.map(listening))
  if (answers.every(Boolean)) return close
  const reason = readFileSync(errors, 'utf8')
  await close()
  throw new Error(`${name} does not start. ${reason || 'Only syslog says why.'}`)
}

export async function freePorts(count: number): Promise<number[]> {
  const servers = await Promise.all(Array.from({ length: count }, reservePort))
  const ports = servers.map((server) => (server.address() as AddressInfo).port)
  for (const server of servers) server.close()
  return ports
}

/** Below the ports that systems give to connections: another one could get it before it is used. */
async function reservePort(): Promise<Server> {
  for (;;) {
    const server = createServer().listen(randomInt(11_000, 32_000), '127.0.0.1')
    const isFree = await once(server, 'listening').then(
      () => true,
      () => false,
    )
    if (isFree) return server
  }
}

async function listening(port: number): Promise<boolean> {
  for (let attempt = 0; attempt < 100; attempt++) {
    const socket = connect(port, '127.0.0.1')
    const answers = await once(socket, 'connect').then(
      () => true,
      () => false,
    )
    socket.destroy()
    if (answers) return true
    await wait(100)
  }
  return false
}
