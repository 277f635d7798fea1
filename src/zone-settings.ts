// Every start would spend 15 ms on watching some 2,000 properties such as `onclick`. Templates and services listen with
// `addEventListener`, which the zone knows of.
(globalThis as { __Zone_disable_on_property?: boolean }).__Zone_disable_on_property = true;

export {};
