// The engine adds encryption to better-sqlite3 and ships its types where the resolver does not look.
declare module 'better-sqlite3-multiple-ciphers' {
  import Database = require('better-sqlite3');
  export = Database;
}
