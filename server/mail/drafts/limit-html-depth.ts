import type { Attributes, IOptions } from 'sanitize-html'
import { Failure } from '../../lib/failure.ts'

const MAX_DEPTH = 500

/**
 * Options that make sanitize-html reject elements that are nested deeper than any editor writes them. Its running time
 * grows with the square of the depth, and all users share this server's main thread.
 */
export function limitHtmlDepth(
  code: string,
  onElement?: (name: string, attributes: Attributes) => void,
): Pick<IOptions, 'onOpenTag' | 'onCloseTag'> {
  let depth = 0
  return {
    onOpenTag(name, attributes) {
      if (++depth > MAX_DEPTH)
        throw new Failure(400, code, 'This formatting is nested too deeply. Simplify it and try again.')
      onElement?.(name, attributes)
    },
    onCloseTag() {
      depth--
    },
  }
}
