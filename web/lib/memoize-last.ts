/** Computes again only when one of the inputs is another one. */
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
