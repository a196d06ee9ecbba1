// Values of the record screen.
export const buildJobVals = () => ({});
