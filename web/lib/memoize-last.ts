/** Remembers the last result, and computes it again only if one of the inputs has changed. */
export function memoizeLast<Inputs extends unknown[], Result>(compute: (...inputs: Inputs) => Result) {
  let last: Inputs | undefined
  let result: Result
  return (...inputs: Inputs): Result => {
    if (!last || inputs.some((input, index) => !Object.is(input, last?.[index]))) {
      last = inputs
      result = compute(...inputs)
    }
    return result
  }
}
