import { replaceBidiControls } from '../../../shared/lib/plain-text.ts'
import { avoidDeviceName, shortenFileName } from '../../jmap/attachment-name.ts'

/** What some system forbids in names, or takes for more than a name. */
const UNSAFE = /[\p{Cc}"*/:<>?\\|]/gu

/** The names of one folder of an archive, in lower case, each with the number that its next twin gets. */
export type UsedNames = Map<string, number>

/** A name that any system can unpack, beside those that the folder has already. */
export function archiveName(name: string, used: UsedNames): string {
  const safe = replaceBidiControls(name.toWellFormed().normalize()).replace(UNSAFE, '_')
  const free = avoidDeviceName(shortenFileName(safe).replace(/(?<![. ])[. ]+$/, '') || 'Unnamed')
  const dot = free.lastIndexOf('.')
  const [stem, ending] = dot > 0 ? [free.slice(0, dot), free.slice(dot)] : [free, '']
  let number = used.get(free.toLowerCase()) ?? 1
  let chosen = number === 1 ? free : ''
  while (chosen === '' || used.has(chosen.toLowerCase())) chosen = `${stem} (${++number})${ending}`
  used.set(free.toLowerCase(), number)
  if (chosen !== free) used.set(chosen.toLowerCase(), 1)
  return chosen
}
