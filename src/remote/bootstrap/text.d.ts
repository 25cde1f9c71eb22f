/** Importing a shell script gives its text. */
declare module '*.sh' {
  const text: string;
  export default text;
}
