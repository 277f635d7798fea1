// Libraries arrive half compiled, and the compiler finishes them when they are first used.
import '@angular/compiler';
