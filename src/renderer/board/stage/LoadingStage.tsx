/** Stands in for a view that covers the board while it is loading, so that the next keys don't go to the board behind it. */
export function LoadingStage() {
  return <section data-own-pointer hidden />;
}
